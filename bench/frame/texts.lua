names = {"bat", "slime", "ghost", "knight"}
mood = "calm"
score = 0
function meet(name, distance)
  if name == "bat" or name == "ghost" then
    if math.abs(distance) < 3 then mood = "scared" end
  else
    mood = "calm"
  end
  if mood == "calm" then
    score = score + #name
  else
    score = score - math.floor(distance / 2)
  end
end
for round = 1, 3000000 do meet(names[round % 4 + 1], round % 9 - 4) end
print(score)
