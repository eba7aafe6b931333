-- math
is("1 -1 -2 -1 3 1 8 3", math.abs(-1), math.ceil(-1.5), math.floor(-1.5), math.fmod(-7, 2), math.max(1, 3, 2), math.min(2, 1), math.pow(2, 3), math.sqrt(9))
is("0 1 0 0 0 0 0 0 1 0", math.sin(0), math.cos(0), math.tan(0), math.asin(0), math.acos(1), math.atan(0), math.atan2(0, 1), math.sinh(0), math.cosh(0), math.tanh(0))
is("1 0 29 3 2 180 true 12", math.exp(0), math.log(1), math.log(2 ^ 29, 2), math.log(1000, 10), math.log10(100), math.deg(math.pi), math.rad(360) == math.tau, math.ldexp(3, 2))
is("0.75 4", math.frexp(12))
is("-3 -0.5", math.modf(-3.5))
is("2.718281828459045 1.618033988749895 1.4142135623730951 nan inf", math.e, math.phi, math.sqrt2, math.nan, math.huge)
is("0 5 0 0 1 0 -0", math.clamp(-1, 0, 9), math.clamp(5, 0, 9), math.sign(0), math.sign(0 / 0), math.sign(0.1), math.round(0.49999999999999994), math.round(-0.2))
fails("max must be greater than or equal to min", math.clamp, 1, 3, 2)
is("0.1 30 -5", math.lerp(1e20, 0.1, 1), math.lerp(10, 20, 2), math.map(15, 10, 20, 0, -10))
is("true false true false true false", math.isnan(0 / 0), math.isnan(1), math.isinf(-1 / 0), math.isinf(0 / 0), math.isfinite(1), math.isfinite(1 / 0))
is("0.07704886794090271 -0.11415602266788483 -0.3017578125 0", math.noise(1.5, 2.25, 3.125), math.noise(0.3, 0.7), math.noise(-0.75), math.noise(7))
local sum = 0
for i = 0, 511 do sum += math.noise(i + 0.25, i * 3 + 0.5, i * 7 + 0.75) * i end
is("-2979.2775735855103", sum)
math.randomseed(7)
is("97 4 0.4321572161309693 3", math.random(100), math.random(-5, 5), math.random(), math.random(3.9, 3.9))
fails("interval is empty", math.random, 0)
fails("interval is empty", math.random, 3, 2)
fails("wrong number of arguments", math.random, 1, 2, 3)
for _, f in math do
  if type(f) == "function" then fails("number expected, got table", f, {}, 1) end
end

-- bit32
is("2 4294967295 5 6 4294967290 true false 4294967295", bit32.band(2.7), bit32.band(-1.5), bit32.bor(2 ^ 32 + 1, 4), bit32.bxor(5, 3),
  bit32.bnot(5), bit32.btest(3, 1), bit32.btest(2, 1), bit32.band())
is("2 0 1 4 0 4294967292 4294967295 1 16", bit32.lshift(1, 1.9), bit32.lshift(1, 32), bit32.lshift(2, -1), bit32.rshift(1, -2),
  bit32.rshift(-1, 32), bit32.arshift(-8, 1), bit32.arshift(-8, 40), bit32.arshift(8, 3), bit32.arshift(8, -1))
is("1 2147483648 2 32 32 2018915346", bit32.lrotate(2 ^ 31, 1), bit32.rrotate(1, 33), bit32.rrotate(1, -1), bit32.countlz(0), bit32.countrz(0), bit32.byteswap(0x12345678))
is("11 1 4294967295 95", bit32.extract(0xAB, 0, 4), bit32.extract(-1, 31), bit32.extract(-1, 0, 32), bit32.replace(0xFF, 0x15, 4, 4))
fails("trying to access non-existent bits", bit32.extract, 1, 30, 3)
fails("field cannot be negative", bit32.extract, 1, -1)
fails("width must be positive", bit32.replace, 1, 1, 0, 0)
for _, f in bit32 do fails("number expected, got table", f, {}, 1, 1) end

-- buffer
local bytes = buffer.create(9)
for kind, wanted in { i8 = "-2", u8 = "254", i16 = "-2", u16 = "65534", i32 = "-2", u32 = "4294967294", f32 = "-2.0999999046325684", f64 = "-2.1" } do
  buffer["write" .. kind](bytes, 1, -2.1)
  is(wanted, buffer["read" .. kind](bytes, 1))
  for _, offset in { -1, 9, 2 ^ 31 - 1 } do
    fails("buffer access out of bounds", buffer["read" .. kind], bytes, offset)
    fails("buffer access out of bounds", buffer["write" .. kind], bytes, offset, 1)
  end
end
bytes = buffer.fromstring("abcdef")
buffer.copy(bytes, 1, bytes, 0, 3) buffer.writestring(bytes, 4, "XYZ", 1) buffer.fill(bytes, 5, 256 + 33)
is("aabcX! bc 6 ", buffer.tostring(bytes), buffer.readstring(bytes, 2, 2), buffer.len(bytes), buffer.readstring(bytes, 6, 0))
buffer.copy(bytes, 0, buffer.fromstring("123"), 1) buffer.fill(bytes, 2, 45, 2)
is("23--X!", buffer.tostring(bytes))
buffer.fill(bytes, 0, 0) buffer.writebits(bytes, 7, 32, -1) buffer.writebits(bytes, 8, 2, 6)
is("128 254 4294967293 0 0", buffer.readu8(bytes, 0), buffer.readu8(bytes, 1), buffer.readbits(bytes, 7, 32), buffer.readbits(bytes, 39, 9), buffer.readbits(bytes, 48, 0))
for _, call in { { buffer.copy, 4, bytes }, { buffer.copy, 0, bytes, 4, 3 }, { buffer.copy, 0, bytes, 7 }, { buffer.copy, 0, bytes, 0, -1 },
  { buffer.fill, 7, 0 }, { buffer.fill, -1, 0 }, { buffer.fill, 0, 0, 7 }, { buffer.readstring, 4, 3 }, { buffer.writestring, 5, "ab" },
  { buffer.readbits, 41, 8 }, { buffer.readbits, -1, 1 }, { buffer.writebits, 2 ^ 40, 1, 0 } } do
  fails("buffer access out of bounds", call[1], bytes, unpack(call, 2))
end
fails("size", buffer.create, -1)
fails("memory", buffer.create, 2 ^ 31 - 1)
fails("size", buffer.readstring, bytes, 0, -1)
fails("string length overflow", buffer.writestring, bytes, 0, "a", 2)
fails("bit count is out of range", buffer.readbits, bytes, 0, 33)
fails("buffer expected, got vector", buffer.len, vector.one)

-- vector
local v, w = vector.create(1, -2.5, 3), vector.create(2, 2)
is("3, -0.5, 3 -1, -4.5, 3 2, -5, 0 0.5, -1.25, 1.5 0, -2, 1 -1, 2.5, -3 2, -0.800000011920929, 0.6666666865348816", v + w, v - w, v * w, v / 2, v // 2, -v, 2 / v)
is("1 -2.5 3 false true 0, 0, 0", v.x, v.Y, v["z"], v == w, v ~= 1, vector.zero)
is("1, 2.5, 3 1, -2, 3 1, -3, 3 1, -1, 1", vector.abs(v), vector.ceil(v), vector.floor(v), vector.sign(v))
is("-3 -6, 6, 7 2, 2, 3 0, -2.5, 0 1, 0, 1 1.5, -0.25, 1.5", vector.dot(v, w), vector.cross(v, w), vector.max(v, w), vector.min(v, w, vector.zero),
  vector.clamp(v, vector.zero, vector.one), vector.lerp(v, w, 0.5))
is("0.26726123690605164, 0.5345224738121033, 0.8017836809158325", vector.normalize(vector.create(1, 2, 3)))
local x, y = vector.create(1, 0), vector.create(0, 1)
is("90 -90", math.deg(vector.angle(x, y)), math.deg(vector.angle(y, x, vector.create(0, 0, 1))))
fails("attempt to index vector with 'w'", function() return v.w end)
fails("attempt to index vector with 'x'", function() v.x = 1 end)
fails("attempt to perform arithmetic (add) on vector and number", function() return v + 1 end)
fails("attempt to concatenate vector with string", function() return v .. "" end)
fails("max.y must be greater than or equal to min.y", vector.clamp, v, vector.zero, v)
for name, f in vector do
  if type(f) == "function" then fails(if name == "create" then "number expected" else "vector expected", f, "x") end
end
