result = 0
