' A platformer for bench-crowd: run with the arrow keys, jump with the space bar. The camera follows whoever holds "c".
VOREXNET
    MAX PLAYERS 255
    STREAM KEYBOARD
    PLAYER DATA
        score AS INTEGER
    END PLAYER DATA
END VOREXNET

CONST FIRST_HERO = 10
CONST FIRST_THING = 1000

NEWIMAGE 48, 16, 4, "hero" AS SPRITESHEET(16, 16)
NEWIMAGE 32, 8, 14, "coin" AS SPRITESHEET(8, 8)
NEWIMAGE 16, 16, 2, "blob"

IF ME.ISHOST THEN
    CALL BuildLevel()
ELSE
    CALL Play(FIRST_HERO + ME.SLOT)
END IF

SUB BuildLevel()
    BOUNDARY ADD "field", (0, 0)-(2560, 240) SOLID ENCLOSURE
    FOR i = 0 TO 19
        BOUNDARY ADD "ledge", (i * 128 + 40, 190)-(i * 128 + 90, 198) SOLID ONEWAY(TOP)
    NEXT

    BEHAVIOR "spin"
        ANIMATE "coin" FRAMERATE 8
    END BEHAVIOR
    BEHAVIOR "patrol"
        BVELOCITY -1, 0
        BACCELERATION 0, 0.4
        BBOUNCE 1, 0
    END BEHAVIOR
    FOR i = 0 TO 19
        n = FIRST_THING + i * 2
        SET SPRITE n, i * 128 + 60, 176, "coin" TAG "coin" BEHAVIOR "spin" SYNC
        SHOW SPRITE n
        SET SPRITE n + 1, i * 128 + 100, 220, "blob" TAG "blob" SOLID BEHAVIOR "patrol" SYNC
        SHOW SPRITE n + 1
    NEXT

    DO
        DELAY 1000
    LOOP
END SUB

SUB Play(hero)
    BEHAVIOR "live"
        BACCELERATION 0, 0.4
        ONCOLLISION
            IF TAG_B$ = "coin" THEN ME.score = ME.score + 1
        END ONCOLLISION
    END BEHAVIOR
    BEHAVIOR "walk"
        ANIMATE "hero", 1 TO 2 FRAMERATE 10
        BVELOCITY @dx=2, 0
    END BEHAVIOR
    SET SPRITE hero, ME.SLOT * 9 + 50, 160, "hero" TAG "hero" SOLID SYNC BEHAVIOR "live" MAXVELOCITY(3, 8)
    SHOW SPRITE hero

    was = 0
    rounds = 0
    told = TIMER
    DO
        IF KEYDOWN(" ") AND SPRITETOUCHING$(hero, "BOTTOM") <> "" THEN
            ME.score = ME.score + 1
            SET SPRITE hero VELOCITY(0, -6)
        END IF
        dx = (KEYDOWN("ArrowRight") - KEYDOWN("ArrowLeft")) * 2
        IF dx <> was THEN
            IF dx = 0 THEN SET SPRITE hero BEHAVIOR DELETE "walk" ELSE SET SPRITE hero BEHAVIOR "walk", @dx=dx
            was = dx
        END IF
        IF KEYDOWN("c") THEN SET SCROLL (SPRITEX(hero) - 320, 0)

        rounds = rounds + 1
        IF TIMER - told >= 1 THEN
            EVENT CLIENT ME.SLOT "Rounds" (rounds)
            rounds = 0
            told = TIMER
        END IF
        DELAY 16
    LOOP
END SUB
