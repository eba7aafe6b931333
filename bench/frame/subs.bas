FUNCTION Clamp(value, low, high)
  IF value < low THEN RETURN low
  IF value > high THEN RETURN high
  RETURN value
END FUNCTION
FUNCTION Toward(from, goal, part)
  RETURN from + (goal - from) * part
END FUNCTION
total = 0
SUB Count(amount, BYVAL times)
  total = total + amount * times
END SUB
camera = 0
FOR round = 1 TO 3200000
  camera = Toward(camera, Clamp(round MOD 700, 50, 600), 0.25)
  CALL Count(round MOD 3, 2)
NEXT
result = total
