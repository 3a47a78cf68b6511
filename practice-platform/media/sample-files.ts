// Files whose name decides how they are served: "photo.png", "empty.png", "403.png", "13mib.mp4", "stalled.pdf".
import { extname } from 'node:path';
import { chartPicture } from '../documents/chart-picture.ts';
import type { Reply } from '../server/routes.ts';
import { sampleClip } from './sample-clip.ts';

const MIB = 1024 * 1024;

/** A single blue pixel. */
const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPj/HwADBwIAMCbHYQAAAABJRU5ErkJggg==',
  'base64',
);

const types: Record<string, string> = {
  '.png': 'image/png',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.wav': 'audio/wav',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain; charset=utf-8',
};

/**
 * The name without its extension decides: "empty"; "chart"; a status such as "410"; a size such as "13mib", or
 * "13mib-unannounced" without a content length; "stalled" and "cut", which stop in the middle; "elsewhere", which
 * redirects to the address `elsewhere`. Any other name gives a small valid file.
 */
export function sampleFile(name: string, elsewhere: string): Reply {
  const ending = extname(name);
  const stem = name.slice(name.lastIndexOf('/') + 1, name.length - ending.length);
  const headers = {
    'content-type': types[ending] ?? 'application/octet-stream',
    'last-modified': 'Mon, 05 Jan 2026 09:00:00 GMT',
  };
  if (/^[45]\d\d$/.test(stem)) return { status: Number(stem) };
  if (stem === 'elsewhere')
    return { status: 302, headers: { location: `${elsewhere}/practice/files/arrived${ending}` } };
  if (stem === 'chart') return { headers, body: chartPicture() };
  if (stem === 'empty') return { headers, body: new Uint8Array() };
  if (stem === 'stalled' || stem === 'cut') {
    const afterwards = stem === 'cut' ? 'cut' : 'stall';
    return { headers: { ...headers, 'content-length': String(2 * MIB) }, pieces: mebibytes(1), afterwards };
  }

  const [, size, unannounced] = /^(\d{1,3})mib(-unannounced)?$/.exec(stem) ?? [];
  if (unannounced) return { headers, pieces: mebibytes(Number(size)) };
  if (ending === '.wav') return { headers, body: silence(Number(size ?? 0) * MIB || 8044) };
  if (ending === '.webm') return { headers, body: sampleClip(Number(size ?? 0) * MIB) };
  if (size) {
    const length = String(Number(size) * MIB);
    return { headers: { ...headers, 'content-length': length }, pieces: mebibytes(Number(size)) };
  }
  return { headers, body: ending === '.png' ? picture : Buffer.from(`This is ${stem}${ending}.\n`) };
}

function mebibytes(count: number): Buffer[] {
  return Array<Buffer>(count).fill(Buffer.alloc(MIB, 'practice '));
}

/** A playable silent sound: `size` bytes of WAV, 8,000 per second. */
export function silence(size: number): Buffer {
  const sound = Buffer.alloc(size, 0x80);
  sound.write('RIFF____WAVEfmt ', 0);
  sound.writeUInt32LE(size - 8, 4);
  sound.write('1000000001000100401f0000401f000001000800', 16, 'hex'); // PCM, one channel, 8 kHz, 8 bits
  sound.write('data', 36);
  sound.writeUInt32LE(size - 44, 40);
  return sound;
}
