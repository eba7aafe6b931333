TYPE Ball
  x AS FLOAT
  y AS FLOAT
  vx AS FLOAT
  vy AS FLOAT
END TYPE
DIM balls(100) AS Ball
SUB MoveBalls()
  FOR i = 0 TO 99
    balls(i).x = balls(i).x + balls(i).vx
    balls(i).y = balls(i).y + balls(i).vy
    IF balls(i).x < 0 OR balls(i).x > 320 THEN balls(i).vx = 0 - balls(i).vx
    IF balls(i).y < 0 OR balls(i).y > 200 THEN balls(i).vy = 0 - balls(i).vy
  NEXT
END SUB
FOR i = 0 TO 99
  balls(i).x = i * 3
  balls(i).y = i * 2
  balls(i).vx = 1 + i MOD 5
  balls(i).vy = 1 + i MOD 3
NEXT
FOR round = 1 TO 40000
  CALL MoveBalls()
NEXT
result = 0
FOR i = 0 TO 99
  result = result + balls(i).x * 3 + balls(i).y
NEXT
