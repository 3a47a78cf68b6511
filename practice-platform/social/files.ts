// The files of the social hub: uploads in pieces, imports that are really downloaded, and their properties as found by
// `ffprobe`.
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { createReadStream, mkdtempSync, rmSync } from 'node:fs';
import { appendFile, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { promisify } from 'node:util';
import { Refusal, type Call, type Reply } from '../server/routes.ts';
import { breadPicture, clockClip, LONG_CLIP } from './pictures.ts';

const run = promisify(execFile);
const PIECE = 4 * 1024 * 1024;

const types: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
};
const typeOf = (name: string) => types[extname(name).toLowerCase()] ?? 'application/octet-stream';

interface Upload {
  owner: string;
  path: string;
  filename: string;
  size: number;
  received: number;
  /** Called with the complete file. */
  finish(path: string, filename: string): Promise<unknown>;
}

export interface MediaFacts {
  media_type: string;
  media_url: string;
  poster_url: string;
  duration_s: number | null;
  width: number | null;
  height: number | null;
}

export type HubFiles = ReturnType<typeof openFiles>;

export function openFiles() {
  let folder: string | undefined;
  const inFolder = (name: string) => join((folder ??= mkdtempSync(join(tmpdir(), 'practice-hub-'))), name);
  const uploads = new Map<string, Upload>();
  const files = new Map<string, { owner: string; path: string }>();
  /** If set, the next piece is refused, and the upload has to continue from this byte. */
  let resumeNextAt: number | undefined;
  let lastUpload: string | undefined;

  function addFile(owner: string, path: string, ending: string) {
    const name = `${randomUUID()}${ending}`;
    files.set(name, { owner, path });
    return `/api/content/files/${name}`;
  }

  /** Throws an error with a readable sentence if the file is neither a picture nor a video. */
  async function readMedia(owner: string, path: string, filename: string): Promise<MediaFacts> {
    const media_type = typeOf(filename);
    const ending = extname(filename).toLowerCase();
    const none = { poster_url: '', duration_s: null, width: null, height: null };
    const probe = [
      '-v',
      'error',
      '-show_entries',
      'format=duration:stream=codec_type,width,height',
      '-of',
      'json',
    ];
    let found: {
      format?: { duration?: string };
      streams?: { codec_type: string; width: number; height: number }[];
    };
    try {
      found = JSON.parse((await run('ffprobe', [...probe, path])).stdout);
    } catch (failure) {
      if (Object(failure).code !== 'ENOENT') throw new Error('This isn’t a video or photo');
      return { ...none, media_type, media_url: addFile(owner, path, ending) };
    }
    const picture = found.streams?.find(({ codec_type }) => codec_type === 'video');
    if (!picture) throw new Error('There is no picture in it');
    const isVideo = media_type.startsWith('video/');
    const poster = `${path}.jpg`;
    const hasPoster =
      isVideo &&
      (await run('ffmpeg', [
        '-v',
        'error',
        '-y',
        '-i',
        path,
        '-frames:v',
        '1',
        '-vf',
        'scale=360:-2',
        poster,
      ]).then(
        () => true,
        () => false,
      ));
    const media_url = addFile(owner, path, ending);
    return {
      media_type,
      media_url,
      poster_url: hasPoster ? addFile(owner, poster, '.jpg') : isVideo ? '' : media_url,
      duration_s: isVideo ? Number(found.format?.duration) || null : null,
      width: picture.width,
      height: picture.height,
    };
  }

  function begin(owner: string, filename: string, size: number, finish: Upload['finish']) {
    const id = randomUUID();
    uploads.set(id, { owner, path: inFolder(id + extname(filename)), filename, size, received: 0, finish });
    return { upload_url: `https://practice.example/api/content/uploads/${id}`, chunk_bytes: PIECE };
  }

  async function takePiece(owner: string, { ids, headers, bytes }: Call): Promise<Reply> {
    const upload = uploads.get(ids.upload ?? '');
    if (!upload || upload.owner !== owner) throw new Refusal(404, 'Upload not found');
    const [, first, last, size] = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(headers['content-range'] ?? '') ?? [];
    if (Number(size) !== upload.size || Number(last) - Number(first) + 1 !== bytes.length)
      throw new Refusal(400, 'The range doesn’t fit the piece');
    if (resumeNextAt !== undefined) {
      upload.received = Math.min(upload.received, resumeNextAt);
      resumeNextAt = undefined;
      return { status: 409, body: { offset: upload.received } };
    }
    if (Number(first) !== upload.received) return { status: 409, body: { offset: upload.received } };
    if (upload.received === 0) await writeFile(upload.path, bytes);
    else await appendAt(upload.path, bytes, upload.received);
    upload.received += bytes.length;
    if (upload.received < upload.size) return { body: { complete: false, offset: upload.received } };
    uploads.delete(ids.upload ?? '');
    lastUpload = upload.path;
    return { body: { complete: true, ...Object(await upload.finish(upload.path, upload.filename)) } };
  }

  /** The path on disk for one of the hub's addresses. */
  async function pathOf(address: string) {
    const file = address.split('/').at(-1) ?? '';
    const ready = await readyClip(file);
    return typeof ready === 'string' ? ready : files.get(file)?.path;
  }

  async function serve(owner: string, { ids: { file = '' }, headers }: Call): Promise<Reply> {
    const seed = /^bread-(\d+)\.png$/.exec(file)?.[1];
    if (seed) return { headers: { 'content-type': 'image/png' }, body: breadPicture(Number(seed)) };
    const ready = await readyClip(file);
    if (ready instanceof Uint8Array) return { headers: { 'content-type': 'video/webm' }, body: ready };
    const own = files.get(file);
    const path = ready ?? (own?.owner === owner ? own.path : undefined);
    if (!path) throw new Refusal(404, 'File not found');
    return partOf(path, typeOf(file), headers.range);
  }

  return {
    begin,
    takePiece,
    readMedia,
    serve,
    pathOf,
    /** Stores a file that arrived complete, such as one from the chat. */
    async keep(filename: string, bytes: Uint8Array) {
      const path = inFolder(randomUUID() + extname(filename));
      await writeFile(path, bytes);
      return path;
    },
    resumeNextAt: (offset: number) => void (resumeNextAt = offset),
    lastUpload: () => lastUpload,
    end: () => folder && rmSync(folder, { recursive: true, force: true }),
  };
}

const readyClip = async (file: string) => {
  const [, seed, isLong] = /^clip-(\d+)(-long)?\.mp4$/.exec(file) ?? [];
  return seed ? clockClip(Number(seed), isLong ? LONG_CLIP : undefined) : undefined;
};

/** Appends a piece of an upload. After the upload was resumed, some of these bytes may be stored already. */
async function appendAt(path: string, bytes: Buffer, at: number) {
  const { size } = await stat(path);
  if (size === at) return appendFile(path, bytes);
  const { open } = await import('node:fs/promises');
  const file = await open(path, 'r+');
  try {
    await file.truncate(at);
    await file.write(bytes, 0, bytes.length, at);
  } finally {
    await file.close();
  }
}

/** Reads the file while sending it, so that a film is never completely in memory. */
async function partOf(path: string, type: string, range = ''): Promise<Reply> {
  const { size } = await stat(path);
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  const start = from ? Number(from) : to ? Math.max(0, size - Number(to)) : 0;
  const end = Math.min(from && to ? Number(to) : Infinity, size - 1);
  const headers = { 'content-type': type, 'accept-ranges': 'bytes' };
  if (start > end) return { status: 416, headers: { ...headers, 'content-range': `bytes */${size}` } };
  const length = { 'content-length': String(end - start + 1) };
  const pieces = createReadStream(path, { start, end });
  if (!from && !to) return { headers: { ...headers, ...length }, pieces };
  const place = { 'content-range': `bytes ${start}-${end}/${size}` };
  return { status: 206, headers: { ...headers, ...length, ...place }, pieces };
}
