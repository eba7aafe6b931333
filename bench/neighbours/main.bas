' A game for bench-neighbours. The host counts its rounds; a player's program does the costly thing whose event its
' client fires.

CONST HERO = 10
CONST CROWD = 1000
longest = 0
last = TIMER
DIM ground(1, 1) AS INTEGER
LOADIMG "box.png", "box"

SUB Begin(slot)
    longest = 0
    EVENT CLIENT slot "answer" (0)
END SUB
SUB Longest(slot)
    EVENT CLIENT slot "answer" (FLOOR(MAX(longest, TIMER - last) * 1000))
END SUB
SUB Hits(slot)
    EVENT CLIENT slot "answer" (HOST.hits)
END SUB
SUB Hit(slot)
    HOST.hits = HOST.hits + 1
    EVENT CLIENT slot "answer" (0)
END SUB
SUB Ask(slot)
    EVENT CLIENT slot "answer" (0)
END SUB

' ---- What a neighbour does ----

SUB Keep(settings)
    ME.bag = settings
    EVENT CLIENT ME.SLOT "answer" (0)
END SUB

SUB Note(text$)
    EVENT CLIENT ME.SLOT "note" (text$)
END SUB

SUB MakeMap()
    REDIM ground(1000, 1000) AS INTEGER
    FOR y = 0 TO 999
        FOR x = MOD(y, 2) TO 999 STEP 2
            ground(x, y) = 1
        NEXT
    NEXT
    CREATE MAP FROM ground TILESET "box" TILESIZE 16 AS LAYER 1
END SUB
SUB Scene()
    CALL MakeMap()
    DO
        BEGIN SCENE "menu"
            CREATE MAP FROM ground TILESET "box" TILESIZE 16 AS LAYER 1
        END SCENE
        DELAY 100
    LOOP
END SUB
SUB Trace()
    CALL MakeMap()
    DO
        BOUNDARY ADD "ground" FROM LAYER 1 SOLID
        BOUNDARY DELETE "ground"
        DELAY 16
    LOOP
END SUB

FUNCTION Path(before, goal)
    began = TIMER
    WHILE TIMER - began < 1
    WEND
    RETURN goal
END FUNCTION
SUB Compute()
    way = 0
    DO
        way = Path(way, HOST.goal)
    LOOP
END SUB
SUB Search()
    DIM grid(1000, 1000) AS INTEGER
    DO
        ME.n = ME.n + UBOUND(ASTAR(grid, (0, 0), (999, 990)))
    LOOP
END SUB

FUNCTION Work()
    FOR i = 1 TO 10000
    NEXT
    DELAY 16
    RETURN 1
END FUNCTION
SUB Heal()
    rounds = 0
    began = TIMER
    WHILE TIMER - began < 3
        IF ME.hp <= 0 THEN ME.hp = 100
        rounds = rounds + Work()
    WEND
    EVENT CLIENT ME.SLOT "answer" (rounds)
END SUB
SUB Idle()
    rounds = 0
    began = TIMER
    WHILE TIMER - began < 3
        rounds = rounds + Work()
    WEND
    EVENT CLIENT ME.SLOT "answer" (rounds)
END SUB

SUB Place(count, width)
    FOR i = 1 TO count
        SET SPRITE CROWD + i, 100 + MOD(i, width), 100 + MOD(INT(i / 20), width), "box" TAG "crowd" SYNC
        SHOW SPRITE CROWD + i
    NEXT
END SUB
SUB Hunt()
    BEHAVIOR "hunt"
        BFOLLOW 10 DISTANCE 1 SPEED 3
        ONCOLLISION
            n = INDEX_B
        END ONCOLLISION
    END BEHAVIOR
    SET SPRITE HERO, 0, 0, "box" VELOCITY(1, 1) SYNC
    SHOW SPRITE HERO
    CALL Place(400, 1)
    FOR i = 1 TO 400
        SET SPRITE CROWD + i BEHAVIOR "hunt"
    NEXT
END SUB
SUB Meet()
    BEHAVIOR "meet"
        ONCOLLISION
            n = INDEX_B
        END ONCOLLISION
    END BEHAVIOR
    CALL Place(1000, 1)
    FOR i = 1 TO 1000
        SET SPRITE CROWD + i BEHAVIOR "meet"
    NEXT
END SUB
SUB Heap()
    CALL Place(5000, 200)
    DO
        FOR COLLISIONS a, b
            EXIT FOR
        NEXT COLLISION
    LOOP
END SUB
SUB Press()
    CALL Place(1000, 1)
    FOR i = 1 TO 1000
        SET SPRITE CROWD + i SOLID SPRITES("crowd")
    NEXT
    DO
        FOR i = 1 TO 1000
            MOVE SPRITE CROWD + i, (100, 100)
        NEXT
        DELAY 16
    LOOP
END SUB

SUB Hang()
    CALL Place(5000, 200)
    FOR i = 2 TO 5000
        SET SPRITE CROWD + i PARENT(CROWD + i - 1) RIGID
    NEXT
    DO
        MOVE SPRITE CROWD + 1, (RND * 100, 100)
        DELAY 16
    LOOP
END SUB

SUB Save()
    text$ = "x" * 17000000
    DO
        SAVETEXT "much", text$
    LOOP
END SUB
SQL "make"
    CREATE TABLE blobs (data)
END SQL
SQL "fill"
    WITH RECURSIVE counted(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counted WHERE n < 300)
    INSERT INTO blobs SELECT zeroblob(1000000) FROM counted
END SQL
SUB Store()
    OPEN DATABASE "blobs.db" FOR OUTPUT AS #1
    CALL SQL "make" ON #1
    CALL SQL "fill" ON #1
    EVENT CLIENT ME.SLOT "answer" (0)
    DO
        DELAY 1000
    LOOP
END SUB

CALL EVENT Begin() AS "begin"
CALL EVENT Longest() AS "longest"
CALL EVENT Hits() AS "hits"
CALL EVENT Hit() AS "hit"
CALL EVENT Ask() AS "ask"
CALL EVENT Keep() AS "keep"
CALL EVENT Note() AS "note"
CALL EVENT Scene() AS "scene"
CALL EVENT Trace() AS "trace"
CALL EVENT Compute() AS "compute"
CALL EVENT Search() AS "search"
CALL EVENT Heal() AS "heal"
CALL EVENT Idle() AS "idle"
CALL EVENT Hunt() AS "hunt"
CALL EVENT Meet() AS "meet"
CALL EVENT Heap() AS "heap"
CALL EVENT Press() AS "press"
CALL EVENT Hang() AS "hang"
CALL EVENT Save() AS "save"
CALL EVENT Store() AS "store"

IF NOT ME.ISHOST THEN
    EVENT CLIENT ME.SLOT "answer" (ME.SLOT)
    DO
        DELAY 1000
    LOOP
END IF

SET SPRITE 1, 0, 0, "box" SYNC
SHOW SPRITE 1
round = 0
DO
    DELAY 16
    longest = MAX(longest, TIMER - last)
    last = TIMER
    round = round + 1
    HOST.round = round
    MOVE SPRITE 1, (MOD(round, 300), 0)
    there = 0
    FOR slot = 1 TO 99
        IF PLAYERS(slot).CONNECTED THEN there = there + 1
    NEXT
    IF MOD(round, 30) = 0 THEN SAVETEXT "round", "" + round
LOOP
