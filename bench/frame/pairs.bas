DIM px(60) AS FLOAT
DIM py(60) AS FLOAT
FOR i = 0 TO 59
  px(i) = i * 37 MOD 320
  py(i) = i * 53 MOD 200
NEXT
FUNCTION CountNear(reach)
  near = 0
  FOR i = 0 TO 58
    FOR j = i + 1 TO 59
      dx = px(i) - px(j)
      dy = py(i) - py(j)
      IF dx * dx + dy * dy < reach * reach THEN near = near + 1
    NEXT
  NEXT
  RETURN near
END FUNCTION
result = 0
FOR round = 1 TO 3200
  result = result + CountNear(round MOD 100)
NEXT
