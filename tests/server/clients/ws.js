// Speaks with an echo server through an implementation that isn't ours. The server's port is the argument.
'use strict';
const assert = require('assert');
const { WebSocket, Sender } = require('ws');

const address = `ws://127.0.0.1:${process.argv[2]}`;

// Runs a conversation and gives the messages that came, then the close code.
function talk(path, say) {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(address + path);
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
  for (const size of [0, 1, 125, 126, 65535, 65536, 1048576]) {
    const data = Buffer.alloc(size, 'ä');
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

  // Compression is offered by this client and not taken.
  await talk('/echo', socket => { assert.strictEqual(socket.extensions, ''); socket.close(); });

  // A client's close comes back with its own code.
  for (const code of [1000, 1001, 1007, 1009, 1011, 1014, 3000, 4999])
    assert.deepStrictEqual(await talk('/echo', socket => socket.close(code, 'because')), [code]);
  assert.deepStrictEqual(await talk('/echo', socket => socket.close()), [1005]);

  // So does the server's, after what was sent before it.
  for (const code of [1000, 1001, 1011, 4000])
    assert.deepStrictEqual(await talk('/echo', socket => socket.send(`close ${code}`)), ['last words', code]);
  assert.deepStrictEqual(await talk('/refused', () => {}), ['no', 1006]);

  // Breaches.
  assert.deepStrictEqual(await talk('/echo', socket => frame(socket, 1, 'x', { mask: false })), [1002]);
  assert.deepStrictEqual(await talk('/echo', socket => frame(socket, 1, 'x', { rsv1: true })), [1002]);
  assert.deepStrictEqual(await talk('/echo', socket => frame(socket, 0, 'x')), [1002]);
  assert.deepStrictEqual(await talk('/echo', socket => frame(socket, 1, [0xC3, 0x28])), [1007]);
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

process.exitCode = 1;  // unless all of it was reached
main().then(() => { process.exitCode = 0; }, console.error);
