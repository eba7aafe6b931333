function main() {
  for (let i = 0; i < 2_000_000; i++) vorex.abs(i);
}

vorex.enable_sprite(1);
main();
