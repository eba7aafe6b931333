x = 0 : y = 0 : speed = 2 : score = 0 : lives = 3 : jumping = 0
SUB Fall()
  IF jumping > 0 THEN
    y = y + 1
    jumping = jumping - 1
  ELSE
    IF y > 0 THEN y = y - 1
  END IF
END SUB
SUB Walk()
  x = x + speed
  IF x > 300 THEN
    speed = 0 - 2
    score = score + 10
  END IF
  IF x < 0 THEN speed = 2
END SUB
FOR round = 1 TO 4800000
  IF y = 0 AND round MOD 40 = 0 THEN jumping = 15
  CALL Walk()
  CALL Fall()
  IF score > 1000 THEN score = 0
NEXT
result = x + y * 3 + score
