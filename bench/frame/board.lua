board, future = {}, {}
for x = 0, 39 do
  board[x], future[x] = {}, {}
  for y = 0, 24 do
    board[x][y] = (x * 7 + y * 3) % 5 < 2 and 1 or 0
    future[x][y] = 0
  end
end
function grow()
  for x = 1, 38 do
    for y = 1, 23 do
      local near = board[x - 1][y] + board[x + 1][y] + board[x][y - 1] + board[x][y + 1]
      if near == 2 or near == 3 then future[x][y] = 1 else future[x][y] = 0 end
    end
  end
  for x = 1, 38 do
    for y = 1, 23 do board[x][y] = future[x][y] end
  end
end
for round = 1, 3200 do grow() end
local result = 0
for x = 0, 39 do
  for y = 0, 24 do result = result + board[x][y] * (x + y) end
end
print(result)
