// Now and then Wine 10 ends a thread that writes more than 64 KB into a pipe at once ("wine client error: partial write 65536").
// Without its main thread the application answers nothing more, but doesn't end. So this hands a pipe small pieces only.
const { Socket } = require('node:net');

const PIECE = 32 * 1024;
const write = Socket.prototype._write;

Socket.prototype._write = function (data, encoding, done) {
  const bytes = typeof data === 'string' ? Buffer.from(data, encoding) : data;
  const writeFrom = (at) => {
    const end = at + PIECE;
    const next = (error) => (error || end >= bytes.length ? done(error) : writeFrom(end));
    write.call(this, bytes.subarray(at, end), 'buffer', next);
  };
  writeFrom(0);
};
// It would join what waits into one piece.
Socket.prototype._writev = undefined;
