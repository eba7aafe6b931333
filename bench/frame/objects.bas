foes = []
FOR i = 0 TO 99
  PUSH foes, {x: i * 3, y: i * 2, speed: 1 + i MOD 4, hp: 100}
NEXT
SUB MoveFoes()
  FOR EACH foe IN foes
    foe.x = foe.x + foe.speed
    IF foe.x > 320 THEN
      foe.x = 0
      foe.hp = foe.hp - 1
    END IF
    IF foe.hp < 1 THEN foe.hp = 100
  NEXT
END SUB
FOR round = 1 TO 80000
  CALL MoveFoes()
NEXT
result = 0
FOR EACH foe IN foes
  result = result + foe.x * 3 + foe.hp
NEXT
