vorex.enable_sprite(1);
for (;;);
