function main() {
  for (let i = 0; i < 2_000_000; i++) vorex.move_sprite(1, [i, 0]);
}

vorex.enable_sprite(1);
main();
