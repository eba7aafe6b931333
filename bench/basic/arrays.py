def work():
    a = [0] * 1000
    for i in range(1000):
        a[i] = i * 2
    s = 0
    for j in range(1, 5001):
        for i in range(1000):
            s = s + a[i]
    return s
print(work())
