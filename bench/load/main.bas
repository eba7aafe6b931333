' Moves sprites to where bench-load reads when it was done: (turn, milliseconds since midnight modulo a minute)
VOREXNET
    MAX PLAYERS 255
END VOREXNET

IF ME.ISHOST THEN
    FOR i = 0 TO 99
        SET SPRITE i, 0, 0, "dot"
    NEXT
    turn = 0
    start = TIMER
    DO
        turn = turn + 1
        FOR i = 0 TO 99
            MOVE SPRITE i, (turn, MOD(TIMER * 1000, 60000))
        NEXT
        DELAY (start + turn / 30 - TIMER) * 1000
    LOOP
END IF

DO
    DELAY 1000
LOOP
