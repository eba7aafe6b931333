local function ways(steps, longest)
    if steps < 0 then return 0 end
    if steps == 0 then return 1 end
    local sum = 0
    for taken = 1, longest do sum = sum + ways(steps - taken, longest) end
    return sum
end
print(ways(25, 3))
