// An encoder to download: an archive of two small scripts that call the programs installed on this system.
import { createHash } from 'node:crypto';
import type { Reply } from '../server/routes.ts';

const script = (program: string) => `#!/bin/sh\nexec /usr/bin/${program} "$@"\n`;
const programs = { 'ffmpeg.exe': script('ffmpeg'), 'ffprobe.exe': script('ffprobe') };

function archiveOf(files: Record<string, string>): Buffer {
  const entries = Object.entries(files).flatMap(([name, text]) => {
    const header = Buffer.alloc(512);
    const octal = (value: number, length: number) => `${value.toString(8).padStart(length - 1, '0')}\0`;
    header.write(`build/bin/${name}`, 0);
    header.write(octal(0o644, 8) + octal(0, 8) + octal(0, 8) + octal(text.length, 12) + octal(0, 12), 100);
    header.write('        0', 148);
    header.write('ustar\x0000', 257);
    header.write(
      octal(
        header.reduce((sum, byte) => sum + byte, 0),
        7,
      ),
      148,
    );
    const padding = Buffer.alloc((512 - (text.length % 512)) % 512);
    return [header, Buffer.from(text), padding];
  });
  return Buffer.concat([...entries, Buffer.alloc(1024)]);
}

const good = archiveOf(programs);
const archives: Record<string, Buffer> = {
  good,
  /** An archive of the same size with other content. */
  changed: archiveOf({ ...programs, 'ffmpeg.exe': script('ffmpeg').replace('exec', 'echo') }),
  oversized: Buffer.concat([good, Buffer.alloc(4096)]),
  'without-ffprobe': archiveOf({ 'ffmpeg.exe': programs['ffmpeg.exe'] }),
};

export const encoderArchive = (kind: string): Reply =>
  archives[kind] ? { body: archives[kind] } : { status: 404 };

/**
 * What the app has to know to install the encoder: addresses to try, and the archive's digest and size. `described`
 * names the archive that digest and size are taken from.
 */
export const encoderBuild = (platform: string, kinds: string[], described = kinds.at(-1)!) => {
  const archive = archives[described] ?? good;
  return {
    version: '9.1',
    urls: kinds.map((kind) => `${platform}/practice/encoder/${kind}`),
    sha256: createHash('sha256').update(archive).digest('hex'),
    bytes: archive.length,
  };
};
