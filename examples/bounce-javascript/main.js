// Bounce: a ball flies through the field, and whoever catches it scores. The arrow keys move you.
//
// The server runs this program once as the host, who owns the ball, and once more for each player.
const BALL = 1;
const STRIDE = 4;

async function runField() {
  // The host's boundaries hold for everybody's sprites.
  vorex.boundary_add("field", [[0, 0], [640, 480]], { solid: true, enclosure: true });
  vorex.behavior("fly", vorex.bvelocity(3, 2), vorex.bbounce(1, 1));

  vorex.enable_sprite(BALL);
  vorex.set_sprite(BALL, 304, 224, "ball", { solid: true, sync: true, tag: "ball", behavior: "fly" });
  vorex.show_sprite(BALL);

  // The world moves the ball; the game lasts as long as the host's program does.
  await new Promise(() => {});
}

function scoreCatch(hit) {
  if (hit.tag_b === "ball") vorex.me.score += 1;
}

function play(slot) {
  const avatar = 1000 + slot;
  vorex.behavior("catch", { on_collision: scoreCatch });

  vorex.enable_sprite(avatar);
  vorex.set_sprite(avatar, 64 * slot, 400, "player", { solid: true, sync: true, behavior: "catch" });
  vorex.show_sprite(avatar);

  // keydown knows only the keys of this program's own player. An interval keeps the program alive.
  setInterval(() => {
    const dx = vorex.keydown("ArrowRight") - vorex.keydown("ArrowLeft");
    const dy = vorex.keydown("ArrowDown") - vorex.keydown("ArrowUp");
    vorex.set_sprite(avatar, { velocity: [dx * STRIDE, dy * STRIDE] });
  }, 16);
}

vorex.screen(640, 480);
vorex.loadimg("ball.png", "ball");
vorex.loadimg("player.png", "player");

if (vorex.me.ishost) await runField();
else play(vorex.me.slot);
