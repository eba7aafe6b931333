is("18 0.1 52 3", string.len(1 / 3), string.sub(0.1 + 1e-16, 1, 3), string.reverse(25), (string.find(1 / 3, 3)))
is("AB ab 97 a\0 bc", ("aB"):upper(), ("aB"):lower(), ("a"):byte(), string.char(97, 0), ("abc"):sub(-2))
fails("", string.char, 256)
is("abab   ababababab", ("ab"):rep(2, ","), ("a"):rep(-1), (""):rep(1e9), ("ab"):rep(5))
fails("resulting string too large", string.rep, "ab", 2 ^ 30)
is("k 2 3", ("k=v"):match("(%a)="), ("a.b."):find(".b", 1, true))
for word, place in ("ab"):gmatch("(%a+)()") do is("ab 3", word, place) end
is("a0.3333333333333333 1", ("ab"):gsub("b", 1 / 3))
is("0.3333333333333333b 2", ("ab"):gsub(".", table.freeze({ a = 1 / 3 })))
is("0.3333333333333333 1", ("ab"):gsub("(a)(b)", function(a, b) return if a .. b == "ab" then 1 / 3 else nil end))
is("b 0", ("b"):gsub("b", "c", -1))
fails("malformed pattern", string.find, "a", "[a")
fails("invalid capture index", string.gsub, "a", "a", "%2")
local function parts(...) local all = string.split(...) return #all .. ":" .. table.concat(all, "|") end
is("3:a||b 3:a|b|c 0: 1: 2:a|-b 1:a", parts("a,,b"), parts("abc", ""), parts("", ""), parts(""), parts("a---b", "--"), parts("a", "ab"))
for name, f in string do
  if name ~= "char" then fails("string expected, got table", f, {}, "", "") end
end

-- format
local format = string.format
is("1000000000000000000 -3 ffffffffffffffff 17 FF 3 A 00042 +1 %", format("%d %i %x %o %X %u %c %05d %+d %%", 1e18, -3.9, -1, 15, 255, 3, 65, 42, 1))
is("  1.2 1.000000e+03 1E+20 0.5", format("%5.1f %e %G %g", 1.25, 1000, 1e20, 0.5))
is("    a|b    |xy|3 409", format("%5s|%-5s|%.2s|%d", "a", "b", "xyz", #format("%s", "a\0b")), #format("%.99f", 1e308))
is('"a\\r\\\n\\000\\"\\\\"', format("%q", 'a\r\n\0"\\'))
is("nil 1, 1, 1", format("%* %*", nil, vector.one))
fails("string expected, got boolean", format, "%s", true)
fails("number expected", format, "%d", "x")
fails("missing argument #2", format, "%d")
fails("invalid option '%y'", format, "%y", 1)
fails("invalid option", format, "%", 1)
fails("does not take a form", format, "%5*", 1)
fails("width or precision too long", format, "%123d", 1)
fails("repeated flags", format, "%------d", 1)

-- pack
local function hex(...) return (string.pack(...):gsub(".", function(byte) return format("%02x", byte:byte()) end)) end
is("ff80feff0102 000001ffffffffffffffffff", hex("bB<h>H", -1, 128, -2, 258), hex(">I3i9", 1, -1))
is("0000c03f3ff8000000000000 02616261006100 01000200 0100000000", hex("f>d", 1.5, 1.5), hex("s1zc2", "ab", "a", "a"), hex("!bh", 1, 2), hex("!4bXi4x", 1))
is("43 16 5 0", string.packsize("bhlijTfdn"), string.packsize("!bd"), string.packsize("!c1 c4"), string.packsize(""))
is("-2 4294967295 1.5 -0.1 ab c d\0 -1 44", string.unpack("hJf>ds2zc2xi16", string.pack("hJf>ds2zc2xi16", -2, 2 ^ 32 - 1, 1.5, -0.1, "ab", "c", "d", -1) .. "..."))
is("99 4", string.unpack("b", "abc", -1))
for wanted, arguments in {
  ["out of limits [1,16]"] = { "i17", 1 }, ["integer overflow"] = { "b", 128 }, ["unsigned overflow"] = { "B", -1 },
  ["longer than given size"] = { "c2", "abc" }, ["contains zeros"] = { "z", "a\0" }, ["does not fit"] = { "s1", ("a"):rep(256) },
  ["invalid format option 'y'"] = { "y" }, ["missing size"] = { "c" }, ["not power of 2"] = { "!4i3", 1 },
  ["invalid next option"] = { "X" }, ["too large"] = { "c9999999999" }, ["number expected"] = { "bb", 1 },
} do
  fails(wanted, string.pack, unpack(arguments))
end
fails("variable-length format", string.packsize, "s")
fails("data string too short", string.unpack, "i4", "a")
fails("data string too short", string.unpack, "s4", "\255\255\255\255")
fails("unfinished string", string.unpack, "z", "a")
fails("initial position out of string", string.unpack, "b", "a", 3)
fails("does not fit", string.unpack, "i16", ("\1"):rep(16))

-- utf8
local text = "aé€😀"
is(`{text} 4 3 0 `, utf8.char(97, 233, 0x20AC, 0x1F600), utf8.len(text), utf8.len(text, 2), utf8.len(text, 11), utf8.char())
is("233 8364 128512", utf8.codepoint(text, 2, -1))
is("1 4 11 nil 7 4 2 nil", utf8.offset(text, 1), utf8.offset(text, 3), utf8.offset(text, 5), utf8.offset(text, 6),
  utf8.offset(text, -1), utf8.offset(text, 0, 6), utf8.offset(text, -1, 4), utf8.offset(text, -5))
local found = ""
for place, code in utf8.codes(text) do found ..= `{place}:{code} ` end
for character in text:gmatch(utf8.charpattern) do found ..= #character end
is("1:97 2:233 4:8364 7:128512 1234", found)
for _, bad in { "a\255", "a\xC3", "a\xC0\x80", "a\u{D800}", "a\xF4\x90\x80\x80" } do
  is("nil 2", utf8.len(bad))
  fails("invalid UTF-8 code", utf8.codepoint, bad, 2)
  fails("invalid UTF-8 code", function() for _ in utf8.codes(bad) do end end)
end
fails("value out of range", utf8.char, -1)
fails("value out of range", utf8.char, 0x110000)
fails("initial position out of string", utf8.len, "a", 5)
fails("final position out of string", utf8.len, "a", 1, 5)
fails("out of range", utf8.codepoint, "a", 1, 5)
fails("continuation byte", utf8.offset, "é", 1, 2)
fails("position out of range", utf8.offset, "é", 1, 9)
