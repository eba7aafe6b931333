# Writes SOURCE as assembler-included bytes behind a string_view named SYMBOL.
# A compiler's cache doesn't look into the file, so its hash stands in the text that it does look at.
file(SHA256 ${SOURCE} hash)
file(WRITE ${OUTPUT} "#include <string_view>
asm(\".section .rodata # ${hash}\\n\"
    \"${SYMBOL}_begin: .incbin \\\"${SOURCE}\\\"\\n\"
    \"${SYMBOL}_end: .byte 0\\n\"
    \".previous\\n\");
extern \"C\" const char ${SYMBOL}_begin[], ${SYMBOL}_end[];
extern const std::string_view ${SYMBOL};
const std::string_view ${SYMBOL}{${SYMBOL}_begin, static_cast<std::size_t>(${SYMBOL}_end - ${SYMBOL}_begin)};
")
