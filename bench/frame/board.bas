DIM board(40, 25) AS INTEGER
DIM future(40, 25) AS INTEGER
FOR x = 0 TO 39
  FOR y = 0 TO 24
    IF (x * 7 + y * 3) MOD 5 < 2 THEN board(x, y) = 1
  NEXT
NEXT
SUB Grow()
  FOR x = 1 TO 38
    FOR y = 1 TO 23
      near = board(x - 1, y) + board(x + 1, y) + board(x, y - 1) + board(x, y + 1)
      IF near = 2 OR near = 3 THEN future(x, y) = 1 ELSE future(x, y) = 0
    NEXT
  NEXT
  FOR x = 1 TO 38
    FOR y = 1 TO 23
      board(x, y) = future(x, y)
    NEXT
  NEXT
END SUB
FOR round = 1 TO 3200
  CALL Grow()
NEXT
result = 0
FOR x = 0 TO 39
  FOR y = 0 TO 24
    result = result + board(x, y) * (x + y)
  NEXT
NEXT
