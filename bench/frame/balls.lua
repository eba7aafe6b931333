local balls = {}
local function move_balls()
  for i = 0, 99 do
    balls[i].x = balls[i].x + balls[i].vx
    balls[i].y = balls[i].y + balls[i].vy
    if balls[i].x < 0 or balls[i].x > 320 then balls[i].vx = -balls[i].vx end
    if balls[i].y < 0 or balls[i].y > 200 then balls[i].vy = -balls[i].vy end
  end
end
for i = 0, 99 do balls[i] = {x = i * 3, y = i * 2, vx = 1 + i % 5, vy = 1 + i % 3} end
for round = 1, 40000 do move_balls() end
local result = 0
for i = 0, 99 do result = result + balls[i].x * 3 + balls[i].y end
print(result)
