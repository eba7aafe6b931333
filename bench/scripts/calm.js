vorex.enable_sprite(1);
for (let i = 0; i < 100; i++) {
  vorex.delay(16);
  vorex.move_sprite(1, [i, 1]);
}
