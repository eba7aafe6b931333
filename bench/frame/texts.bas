names = ["bat", "slime", "ghost", "knight"]
mood$ = "calm"
score = 0
SUB Meet(name$, distance)
  IF name$ = "bat" OR name$ = "ghost" THEN
    IF ABS(distance) < 3 THEN mood$ = "scared"
  ELSE
    mood$ = "calm"
  END IF
  IF mood$ = "calm" THEN
    score = score + LEN(name$)
  ELSE
    score = score - INT(distance / 2)
  END IF
END SUB
FOR round = 1 TO 3000000
  CALL Meet(names(round MOD 4), round MOD 9 - 4)
NEXT
result = score
