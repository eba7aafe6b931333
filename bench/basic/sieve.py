def work():
    n = 1000000
    f = [0] * (n + 1)
    count = 0
    for i in range(2, n + 1):
        if f[i] == 0:
            count = count + 1
            j = i * i
            while j <= n:
                f[j] = 1
                j = j + i
    return count
print(work())
