result = 0
SUB Work()
  s$ = "" : total = 0
  FOR i = 1 TO 1500000
    s$ = s$ + "ab"
    IF LEN(s$) > 1000 THEN
      total = total + LEN(s$)
      s$ = ""
    END IF
    t$ = "n" + STR$(i)
    total = total + LEN(t$)
  NEXT
  result = total
END SUB
CALL Work()
