// Speaks with an echo server through an implementation that isn't ours. The server's port is the argument.
'use strict';
const assert = require('assert');
const { randomBytes } = require('crypto');
const { WebSocket, Sender } = require('ws');

const address = `ws://127.0.0.1:${process.argv[2]}`;
let perMessageDeflate;

// Runs a conversation and gives the messages that came, then the close code.
function talk(path, say) {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(address + path, { perMessageDeflate });
    const heard = [];
    socket.on('open', () => say(socket));
    socket.on('message', (data, binary) => heard.push(binary ? data : data.toString()));
    socket.on('pong', data => heard.push(`pong ${data}`));
    socket.on('close', code => resolve([...heard, code]));
    socket.on('error', reject);
  });
}

// Sends bytes as one frame, whatever the rules say.
function frame(socket, opcode, payload, options = {}) {
  const parts = Sender.frame(Buffer.from(payload), { fin: true, rsv1: false, mask: true, opcode, readOnly: false, ...options });
  parts.forEach(part => socket._socket.write(part));
}

async function main() {
  // Every form of length, up to the largest message.
  for (const size of [0, 1, 125, 126, 65535, 65536, 1048576])
    for (const data of [Buffer.alloc(size, 'ä'), randomBytes(size)]) {
      const [back, code] = await talk('/echo', socket => { socket.send(data); socket.close(1000); });
      assert(back.equals(data), `${size} bytes`);
      assert.strictEqual(code, 1000);
    }

  // Fragments in the middle of a character, with pings between them.
  const word = Buffer.from('Größe');
  assert.deepStrictEqual(await talk('/echo', socket => {
    socket.send(word.subarray(0, 3), { binary: false, fin: false });
    socket.ping('1');
    socket.send(word.subarray(3, 4), { fin: false });
    socket.ping('2');
    socket.send(word.subarray(4), { fin: true });
    socket.close(1000);
  }), ['pong 1', 'pong 2', 'Größe', 1000]);

  const agreed = perMessageDeflate ? 'permessage-deflate' : '';
  await talk('/echo', socket => { assert.strictEqual(socket.extensions, agreed); socket.close(); });

  // A client's close comes back with its own code.
  for (const code of [1000, 1001, 1002, 1003, 1007, 1008, 1009, 1010, 1011, 1012, 1013, 1014, 3000, 4999])
    assert.deepStrictEqual(await talk('/echo', socket => socket.close(code, 'because')), [code]);
  assert.deepStrictEqual(await talk('/echo', socket => socket.close()), [1005]);

  // So does the server's, after what was sent before it.
  for (const code of [1000, 1001, 1011, 4000])
    assert.deepStrictEqual(await talk('/echo', socket => socket.send(`close ${code}`)), ['last words', code]);
  assert.deepStrictEqual(await talk('/refused', () => {}), ['no', 1006]);

  // Breaches.
  const [continuation, text, close, ping] = [0, 1, 8, 9], more = { fin: false };
  const breaches = [
    ['no mask', 1002, [text, 'x', { mask: false }]],
    ['no mask on a fragment', 1002, [text, 'x', more], [continuation, 'y', { mask: false }]],
    ['no mask on a ping', 1002, [ping, 'x', { mask: false }]],
    ['a bit that nobody agreed on, or damage', 1002, [text, [7], { rsv1: true }]],
    ['a reserved opcode', 1002, [3, 'x']],
    ['a reserved opcode of control', 1002, [11, 'x']],
    ['nothing to continue', 1002, [continuation, 'x']],
    ['a message within another', 1002, [text, 'x', more], [text, 'y']],
    ['a ping in fragments', 1002, [ping, 'x', more]],
    ['a long ping', 1002, [ping, Buffer.alloc(126)]],
    ['half a close code', 1002, [close, [3]]],
    ...[0, 999, 1004, 1005, 1006, 1015, 2999, 5000].map(code => [`close ${code}`, 1002, [close, [code >> 8, code & 255]]]),
    ['a broken character', 1007, [text, [0xC3, 0x28]]],
    ['an overlong character', 1007, [text, [0xC0, 0xAF]]],
    ['a surrogate', 1007, [text, [0xED, 0xA0, 0x80]]],
    ['a character beyond the last', 1007, [text, [0xF4, 0x90, 0x80, 0x80]]],
    ['a character that no fragment ends', 1007, [text, [0xE2], more], [continuation, [0x82]]],
    ['a broken reason to close', 1007, [close, [3, 232, 0xFF]]],
  ];
  for (const [what, code, ...frames] of breaches)
    assert.deepStrictEqual(await talk('/echo', socket => frames.forEach(one => frame(socket, ...one))), [code], what);
  // A mask that is announced, and not applied.
  assert.deepStrictEqual(await talk('/echo', socket => socket._socket.write(Buffer.from('8182ffffffff6869', 'hex'))), [1007]);
  assert.deepStrictEqual(await talk('/echo', socket => socket.send(Buffer.alloc(1048577))), [1009]);
  assert.deepStrictEqual(await talk('/echo', socket => {
    socket.send(Buffer.alloc(1048576), { fin: false });
    socket.send('x');
  }), [1009]);

  // Many at once.
  const all = await Promise.all(Array.from({ length: 200 }, (_, i) =>
    talk('/echo', socket => { for (let j = 0; j < 50; j++) socket.send(`${i} ${j}`); socket.close(1000); })));
  all.forEach((heard, i) => assert.deepStrictEqual(heard, [...Array.from({ length: 50 }, (_, j) => `${i} ${j}`), 1000]));
}

// A client that wants no compression, and one that compresses even the shortest message.
async function both() {
  for (perMessageDeflate of [false, { threshold: 0 }]) await main();
}

process.exitCode = 1;  // unless all of it was reached
both().then(() => { process.exitCode = 0; }, console.error);
