function work()
  local counts = {}
  local letters = 0
  for i = 1, 500000 do
    local word = "item" .. i * 7919 % 5003
    if counts[word] == nil then counts[word] = 0 end
    counts[word] = counts[word] + 1
    if word:sub(5, 5) == "1" then letters = letters + #word end
  end
  local parts = {}
  for name, count in pairs(counts) do parts[#parts + 1] = name .. "=" .. count .. ";" end
  print(letters, #table.concat(parts))
end
work()
