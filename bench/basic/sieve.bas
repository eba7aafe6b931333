result = 0
SUB Work()
  n = 1000000
  DIM f(n + 1) AS INTEGER
  count = 0
  FOR i = 2 TO n
    IF f(i) = 0 THEN
      count = count + 1
      j = i * i
      WHILE j <= n
        f(j) = 1
        j = j + i
      WEND
    END IF
  NEXT
  result = count
END SUB
CALL Work()
