' Bounce: a ball flies through the field, and whoever catches it scores. The arrow keys move you.
'
' The server runs this program once as the host, who owns the ball, and once more for each player.

VOREXNET
    MAX PLAYERS 9
    STREAM KEYBOARD
    PLAYER DATA
        score AS INTEGER
    END PLAYER DATA
END VOREXNET

CONST BALL = 1
CONST STRIDE = 4

SCREEN 640, 480
LOADIMG "ball.png", "ball"
LOADIMG "player.png", "player"

IF ME.ISHOST THEN
    CALL RunField()
ELSE
    CALL Play(1000 + ME.SLOT)
END IF

SUB RunField()
    ' The host's boundaries hold for everybody's sprites.
    BOUNDARY ADD "field", (0, 0)-(640, 480) SOLID ENCLOSURE

    BEHAVIOR "fly"
        BVELOCITY 3, 2
        BBOUNCE 1, 1
    END BEHAVIOR

    ENABLE SPRITE BALL
    SET SPRITE BALL, 304, 224, "ball" SOLID SYNC TAG "ball"
    SET SPRITE BALL BEHAVIOR "fly"
    SHOW SPRITE BALL

    ' The world moves the ball; the game lasts as long as the host's program does.
    DO
        DELAY 1000
    LOOP
END SUB

SUB Play(avatar)
    BEHAVIOR "catch"
        ONCOLLISION
            IF TAG_B$ = "ball" THEN ME.score = ME.score + 1
        END ONCOLLISION
    END BEHAVIOR

    ENABLE SPRITE avatar
    SET SPRITE avatar, 64 * ME.SLOT, 400, "player" SOLID SYNC
    SET SPRITE avatar BEHAVIOR "catch"
    SHOW SPRITE avatar

    ' KEYDOWN knows only the keys of this program's own player.
    DO
        dx = KEYDOWN("ArrowRight") - KEYDOWN("ArrowLeft")
        dy = KEYDOWN("ArrowDown") - KEYDOWN("ArrowUp")
        SET SPRITE avatar VELOCITY (dx * STRIDE, dy * STRIDE)
        DELAY 16
    LOOP
END SUB
