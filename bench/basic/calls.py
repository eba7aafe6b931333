def fib(n):
    if n < 2: return n
    return fib(n - 1) + fib(n - 2)
result = 0
for i in range(1, 101):
    result = result + fib(20)
print(result)
