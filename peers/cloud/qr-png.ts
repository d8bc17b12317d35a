import { crc32, deflateSync } from 'node:zlib';
import encodeQR from 'qr';

function chunk(type: string, data: Buffer): Buffer {
  const whole = Buffer.concat([Buffer.alloc(4), Buffer.from(type), data, Buffer.alloc(4)]);
  whole.writeUInt32BE(data.length);
  whole.writeUInt32BE(crc32(whole.subarray(4, -4)), whole.length - 4);
  return whole;
}

/** A QR code as a PNG in 8-bit grey. */
export function qrPng(text: string): Buffer {
  const dots = encodeQR(text, 'raw', { scale: 4, border: 4 });
  const header = Buffer.alloc(13);
  header.writeUInt32BE(dots.length, 0);
  header.writeUInt32BE(dots.length, 4);
  header[8] = 8;
  const lines = Buffer.from(dots.flatMap((line) => [0, ...line.map((dark) => (dark ? 0 : 255))]));
  const signature = Buffer.from('89504e470d0a1a0a', 'hex');
  return Buffer.concat([
    signature,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(lines)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}
