' Platformer: run with the arrow keys, jump with the space bar, collect the coins, and keep away from the blob.
'
' The server runs this program once as the host, who owns the level, and once more for each player.

VOREXNET
    MAX PLAYERS 5
    STREAM KEYBOARD
    PLAYER DATA
        score AS INTEGER
    END PLAYER DATA
END VOREXNET

CONST FIRST_HERO = 1000
CONST FIRST_THING = 100

SCREEN 640, 240
LOADIMG "hero.png", "hero" AS SPRITESHEET(16, 16)
LOADIMG "coin.png", "coin" AS SPRITESHEET(8, 8)
LOADIMG "blob.png", "blob"

IF ME.ISHOST THEN
    CALL BuildLevel()
ELSE
    CALL Play(FIRST_HERO + ME.SLOT)
END IF

SUB BuildLevel()
    ' The ground holds only sprites that stand on its layer, so every sprite says LAYER 1.
    CREATE MAP("maps/level.map.json") AS LAYER 1
    BOUNDARY ADD "ground" FROM LAYER 1 SOLID

    ' Only its owner may take a coin away, so the handler is the coin's and not the hero's.
    BEHAVIOR "spin"
        ANIMATE "coin" FRAMERATE 8
        ONCOLLISION
            IF TAG_B$ = "hero" AND SPRITEENABLED(INDEX_A) THEN
                PLAYERS(INDEX_B - FIRST_HERO).score = PLAYERS(INDEX_B - FIRST_HERO).score + 1
                DISABLE SPRITE INDEX_A
            END IF
        END ONCOLLISION
    END BEHAVIOR
    BEHAVIOR "patrol"
        BVELOCITY -1, 0
        BACCELERATION 0, 0.4
        BBOUNCE 1, 0
    END BEHAVIOR

    n = FIRST_THING
    FOR MAPDATA LAYER 1 (0, 0)-(39, 14) AS column, row, what$
        IF what$ = "coin" THEN
            SET SPRITE n, column * 16 + 4, row * 16 + 4, "coin" TAG "coin" BEHAVIOR "spin" SYNC LAYER 1
        ELSE
            SET SPRITE n, column * 16, row * 16, "blob" TAG "blob" SOLID BEHAVIOR "patrol" SYNC LAYER 1
        END IF
        SHOW SPRITE n
        n = n + 1
    NEXT MAPDATA

    ' The game lasts as long as the host's program does.
    DO
        DELAY 1000
    LOOP
END SUB

SUB Play(hero)
    BEHAVIOR "live"
        BACCELERATION 0, 0.4
        ONCOLLISION
            IF TAG_B$ = "blob" THEN MOVE SPRITE INDEX_A, (32, 16)
        END ONCOLLISION
    END BEHAVIOR
    BEHAVIOR "walk"
        ANIMATE "hero", 1 TO 3 FRAMERATE 10
        BVELOCITY @dx=2, 0
    END BEHAVIOR

    SET SPRITE hero, 96 - ME.SLOT * 20, 160, "hero" TAG "hero" SYNC LAYER 1
    SET SPRITE hero SOLID SPRITES("hero") BEHAVIOR "live" MAXVELOCITY(3, 8)
    SHOW SPRITE hero

    was = 0
    DO
        IF KEYDOWN(" ") AND SPRITETOUCHING$(hero, "BOTTOM") <> "" THEN SET SPRITE hero VELOCITY(0, -6)
        dx = (KEYDOWN("ArrowRight") - KEYDOWN("ArrowLeft")) * 2
        IF dx <> was THEN
            IF dx = 0 THEN SET SPRITE hero BEHAVIOR DELETE "walk" ELSE SET SPRITE hero BEHAVIOR "walk", @dx=dx
            was = dx
        END IF
        DELAY 16
    LOOP
END SUB
