states = ["idle", "run", "jump", "fall", "hurt"]
x = 0
hits = 0
FOR round = 1 TO 4800000
  SELECT CASE states(round MOD 5)
    CASE "idle"
      x = x + 1
    CASE "run"
      x = x + 2
    CASE "jump"
      x = x - 1
    CASE "fall"
      x = x + 3
    CASE ELSE
      hits = hits + 1
  END SELECT
  SELECT CASE round MOD 7
    CASE 0
      x = x + 1
    CASE 1, 2
      x = x - 1
    CASE 3 TO 5
      hits = hits + 1
    CASE IS > 5
      x = x + 2
  END SELECT
NEXT
result = x + hits * 2
