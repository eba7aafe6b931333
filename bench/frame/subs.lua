function clamp(value, low, high)
  if value < low then return low end
  if value > high then return high end
  return value
end
function toward(from, goal, part) return from + (goal - from) * part end
total = 0
function count(amount, times) total = total + amount * times end
camera = 0
for round = 1, 3200000 do
  camera = toward(camera, clamp(round % 700, 50, 600), 0.25)
  count(round % 3, 2)
end
print(total)
