FUNCTION Fib(n)
  IF n < 2 THEN RETURN n
  RETURN Fib(n - 1) + Fib(n - 2)
END FUNCTION
result = 0
FOR i = 1 TO 100
  result = result + Fib(20)
NEXT
