result = 0
SUB Work()
  DIM a(1000) AS FLOAT
  FOR i = 0 TO 999
    a(i) = i * 2
  NEXT
  s = 0
  FOR j = 1 TO 5000
    FOR i = 0 TO 999
      s = s + a(i)
    NEXT
  NEXT
  result = s
END SUB
CALL Work()
