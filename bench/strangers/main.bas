' Moves a sprite 30 times a second, for bench-strangers to see, and saves once a second.
VOREXNET
    MAX PLAYERS 255
END VOREXNET

IF ME.ISHOST THEN
    SET SPRITE 1, 0, 0, "dot"
    turn = 0
    start = TIMER
    DO
        turn = turn + 1
        MOVE SPRITE 1, (turn, 0)
        IF MOD(turn, 30) = 0 THEN SAVETEXT "save", "turn " + turn
        DELAY (start + turn / 30 - TIMER) * 1000
    LOOP
END IF

DO
    DELAY 1000
LOOP
