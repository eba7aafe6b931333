x = 5
x(2) = 1
PRINT x(2).y '<
