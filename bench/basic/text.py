def work():
    s = ""; total = 0
    for i in range(1, 1500001):
        s = s + "ab"
        if len(s) > 1000:
            total = total + len(s)
            s = ""
        t = "n" + str(i)
        total = total + len(t)
    return total
print(work())
