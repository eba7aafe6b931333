s = 0 : t = 0 : e = 0
FOR i = 1 TO 3000000
  IF i MOD 3 = 0 THEN
    s = s + i
  ELSE
    t = t + 1
  END IF
  e = i * 2
NEXT
result = s + t + e
