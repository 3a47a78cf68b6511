/** A page that an agent wrote becomes pictures: one for each frame, by its clock and not by this computer's speed. */
import { basename } from 'node:path';
import { readBodyLimited } from '../../foundation/limited-body.ts';
import { serveFile } from '../../foundation/serve-file.ts';
import { shell, type HiddenPage, type PageRequest, type RelayedRequest } from '../../shell/index.ts';
import { decoded } from '../../shared/web-address.ts';
import { cancelled } from '../encoder/run.ts';
import { answerOf, within } from '../patience.ts';
import { isPublicAddress } from '../../foundation/public-host.ts';
import { readPageAudio, type PageAudio } from './page-audio.ts';

/** What the pages of one render may read, and what they asked for in vain. */
export interface PageGround {
  /** By the name under which a page finds them in "assets/". */
  assets: ReadonlyMap<string, string>;
  refused: Set<string>;
}

export interface FrameOptions {
  ground: PageGround;
  /** The page's file; its text begins with the clock. */
  page: string;
  width: number;
  height: number;
  fps: number;
  seconds: number;
  transparent?: boolean;
  signal?: AbortSignal;
  /** Gets a PNG, and the next once it has taken this one. */
  onFrame(picture: Buffer, index: number): unknown;
  onProgress?(fraction: number): void;
}

export interface PageSound extends PageAudio {
  /** Missing when it is none of the named assets. */
  file?: string;
}

const LIMITS = { loadMs: 60_000, readyMs: 30_000, seekMs: 30_000, pictureMs: 8000 };
const MOST_REFUSED = 20;
const LARGEST_ANSWER = 100 * 1024 * 1024;
const PROGRESS_EVERY = 5;

export async function renderFrames(options: FrameOptions): Promise<{ frames: number; sounds: PageSound[] }> {
  const { ground, page: file, width, height, fps, seconds, transparent, signal } = options;
  let origin = '';
  let hasLoaded = false;
  const over = new AbortController();

  const assetAt = (address: string) => {
    const { pathname } = new URL(address);
    const [, name] = /(?:^|\/)assets\/([^/]+)$/.exec(pathname) ?? [];
    return name && ground.assets.get(decoded(name));
  };
  function serve(request: Request): Response | Promise<Response> {
    const asset = assetAt(request.url);
    if (asset) return serveFile(request, asset);
    if (new URL(request.url).pathname === `/${basename(file)}`) return serveFile(request, file);
    return new Response(null, { status: 404 });
  }
  function mayRequest({ address, kind }: PageRequest): boolean {
    const isOwn = new URL(address).origin === origin;
    return kind === 'page' ? isOwn && !hasLoaded : isOwn || isPublicAddress(address);
  }
  async function relay(address: string, request: RelayedRequest) {
    const ask = (patience: AbortSignal) =>
      fetch(address, { ...request, redirect: 'manual', signal: patience });
    const answer = await answerOf(ask, over.signal);
    const body = await readBodyLimited(answer, LARGEST_ANSWER);
    return { status: answer.status, headers: answer.headers, body };
  }

  try {
    return await shell.withHiddenPage(
      {
        width,
        height,
        signal,
        film: transparent ? 'transparent' : 'opaque',
        mayRequest,
        relay,
        onTrouble(trouble) {
          if (trouble.kind === 'refused' && ground.refused.size < MOST_REFUSED)
            ground.refused.add(trouble.address.slice(0, 200));
        },
      },
      async (page) => {
        origin = await page.serve(serve);
        await load(page, `${origin}/${basename(file)}`);
        hasLoaded = true;
        const sounds = await readSounds(page);
        const frames = await takeFrames(page, options);
        const fileOf = (src: string) => (src.startsWith(`${origin}/`) ? assetAt(src) : undefined);
        return {
          frames,
          sounds: sounds.map((sound) => ({ ...sound, file: fileOf(sound.src) || undefined })),
        };
      },
    );
  } catch (failure) {
    if (signal?.aborted) throw cancelled();
    throw failure;
  } finally {
    over.abort();
  }

  async function takeFrames(page: HiddenPage, { onFrame, onProgress }: FrameOptions): Promise<number> {
    const frames = Math.max(1, Math.round(seconds * fps));
    let taken: Promise<unknown> = Promise.resolve();
    let last: { look: unknown; picture: Buffer } | undefined;
    for (let index = 0; index < frames; index++) {
      const time = (index * 1000) / fps;
      // only a page that says how it looks can look the same as before
      const sought = page.runInPage(`__qvSeekAsync(${time}).then(() => globalThis.__qvLook)`);
      const look = await within(LIMITS.seekMs, sought, `a page was not ready for its picture at ${time} ms`);
      const isSame = typeof look === 'string' && last?.look === look;
      const picture = isSame && last ? last.picture : await pictureOf(page, width, height);
      last = { look, picture };
      await taken; // the encoder reads a frame while the next one is drawn
      taken = Promise.resolve(onFrame(picture, index));
      taken.catch(() => {}); // told by the wait for it
      if (index % PROGRESS_EVERY === 0) onProgress?.(index / frames);
    }
    await taken;
    return frames;
  }
}

async function load(page: HiddenPage, address: string) {
  const outcome = await within(LIMITS.loadMs, page.load(address), 'a page did not load within a minute');
  if (!outcome.loaded) throw new Error(`a page did not load: ${outcome.reason}`);
  const ready = page.runInPage('globalThis.__qvReady?.()');
  await within(LIMITS.readyMs, ready, '').catch(() => {}); // it is pictured as far as it has come
}

async function readSounds(page: HiddenPage): Promise<PageAudio[]> {
  const answer = within(LIMITS.seekMs, page.runInPage('globalThis.__qvAudio?.()'), '');
  return readPageAudio(await answer.catch(() => []));
}

async function pictureOf(page: HiddenPage, width: number, height: number): Promise<Buffer> {
  const take = () => within(LIMITS.pictureMs, page.picture(), 'a frame of a page could not be taken');
  const picture = await take().catch(take);
  const [wide, high] = [picture.readUInt32BE(16), picture.readUInt32BE(20)];
  if (wide === width && high === height) return picture;
  throw new Error(`a frame came out ${wide}×${high}, not ${width}×${height}`);
}
