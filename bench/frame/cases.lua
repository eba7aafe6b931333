states = {"idle", "run", "jump", "fall", "hurt"}
x = 0
hits = 0
for round = 1, 4800000 do
  local state = states[round % 5 + 1]
  if state == "idle" then x = x + 1
  elseif state == "run" then x = x + 2
  elseif state == "jump" then x = x - 1
  elseif state == "fall" then x = x + 3
  else hits = hits + 1 end
  local part = round % 7
  if part == 0 then x = x + 1
  elseif part == 1 or part == 2 then x = x - 1
  elseif part >= 3 and part <= 5 then hits = hits + 1
  elseif part > 5 then x = x + 2 end
end
print(x + hits * 2)
