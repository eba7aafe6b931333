x, y, speed, score, lives, jumping = 0, 0, 2, 0, 3, 0
function fall()
  if jumping > 0 then
    y = y + 1
    jumping = jumping - 1
  else
    if y > 0 then y = y - 1 end
  end
end
function walk()
  x = x + speed
  if x > 300 then
    speed = -2
    score = score + 10
  end
  if x < 0 then speed = 2 end
end
for round = 1, 4800000 do
  if y == 0 and round % 40 == 0 then jumping = 15 end
  walk()
  fall()
  if score > 1000 then score = 0 end
end
print(x + y * 3 + score)
