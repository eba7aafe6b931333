px, py = {}, {}
for i = 0, 59 do
  px[i] = i * 37 % 320
  py[i] = i * 53 % 200
end
function count_near(reach)
  local near = 0
  for i = 0, 58 do
    for j = i + 1, 59 do
      local dx = px[i] - px[j]
      local dy = py[i] - py[j]
      if dx * dx + dy * dy < reach * reach then near = near + 1 end
    end
  end
  return near
end
local result = 0
for round = 1, 3200 do result = result + count_near(round % 100) end
print(result)
