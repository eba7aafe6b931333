local foes = {}
for i = 0, 99 do foes[#foes + 1] = {x = i * 3, y = i * 2, speed = 1 + i % 4, hp = 100} end
local function move_foes()
  for _, foe in ipairs(foes) do
    foe.x = foe.x + foe.speed
    if foe.x > 320 then
      foe.x = 0
      foe.hp = foe.hp - 1
    end
    if foe.hp < 1 then foe.hp = 100 end
  end
end
for round = 1, 80000 do move_foes() end
local result = 0
for _, foe in ipairs(foes) do result = result + foe.x * 3 + foe.hp end
print(result)
