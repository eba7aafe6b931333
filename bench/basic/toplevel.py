s = 0; t = 0; e = 0
for i in range(1, 3000001):
    if i % 3 == 0:
        s = s + i
    else:
        t = t + 1
    e = i * 2
print(s + t + e)
