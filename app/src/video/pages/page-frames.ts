/** Draws a page frame by frame. The page's own clock sets the time, so this computer's speed doesn't matter. */
import { basename } from 'node:path';
import { serveFile } from '../../foundation/serve-file.ts';
import { makeBarrier } from '../../platform/page-barrier.ts';
import { shell, type HiddenPage, type PageRequest, type PageTrouble } from '../../shell/index.ts';
import { decoded } from '../../shared/web-address.ts';
import { cancelled } from '../encoder/run.ts';
import { within } from '../time-limits.ts';
import { platformPath } from '../sources.ts';
import { isPublicAddress } from '../../foundation/public-host.ts';
import { readPageAudio, type PageAudio } from './page-audio.ts';

/** What all pages of a render share: the files that they may read, and the requests that were refused. */
export interface PageFiles {
  /** The path on disk of each file, keyed by its name in the page's "assets/" folder. */
  assets: ReadonlyMap<string, string>;
  refused: Set<string>;
}

export interface FrameOptions {
  pageFiles: PageFiles;
  /** The path of the page's HTML file, to which `withClock` has added the clock. */
  page: string;
  width: number;
  height: number;
  fps: number;
  seconds: number;
  transparent?: boolean;
  signal?: AbortSignal;
  /** Called with a PNG for each frame. The next frame waits until the returned promise resolves. */
  onFrame(picture: Buffer, index: number): unknown;
  onProgress?(fraction: number): void;
}

export interface PageSound extends PageAudio {
  /** The sound's file; missing if the sound isn't one of the assets. */
  file?: string;
}

const LIMITS = { loadMs: 60_000, readyMs: 30_000, seekMs: 30_000, pictureMs: 8000 };
const MOST_REFUSED = 20;
/** These texts replace the page's own error messages, which could contain the content of a file that it has read. */
const REFUSED_LATER = 'requests after the page was given a file';
const FAILED_LATER = 'a page failed after it was given a file';
const PROGRESS_EVERY = 5;

export async function renderFrames(options: FrameOptions): Promise<{ frames: number; sounds: PageSound[] }> {
  const { pageFiles, page: file, width, height, fps, seconds, transparent, signal } = options;
  let origin = '';
  let hasLoaded = false;
  const over = new AbortController();
  const barrier = makeBarrier({
    signal: over.signal,
    largestAnswer: 100 * 1024 * 1024,
    holdMs: 10_000,
    isPlatformFile: (address) => isPublicAddress(address) && platformPath(address) !== '',
  });

  const assetNameIn = (address: string) =>
    /(?:^|\/)assets\/([^/]+)$/.exec(new URL(address).pathname)?.[1] ?? '';
  const assetAt = (address: string) => pageFiles.assets.get(decoded(assetNameIn(address)));
  async function serve(request: Request): Promise<Response> {
    const asset = assetAt(request.url);
    if (asset) {
      await barrier.close();
      return serveFile(request, asset);
    }
    if (new URL(request.url).pathname === `/${basename(file)}`) return serveFile(request, file);
    return new Response(null, { status: 404 });
  }
  function mayRequest({ address, kind }: PageRequest): boolean {
    const isOwn = new URL(address).origin === origin;
    if (kind === 'page') return isOwn && !hasLoaded;
    return isOwn || (isPublicAddress(address) && barrier.mayPass(address));
  }
  function onTrouble(trouble: PageTrouble) {
    if (trouble.kind !== 'refused' || pageFiles.refused.size >= MOST_REFUSED) return;
    pageFiles.refused.add(barrier.isClosed() ? REFUSED_LATER : trouble.address.slice(0, 200));
  }
  /** Runs a script in the page. Hides the page's own error message if the page may have read a file. */
  const runInPage = (page: HiddenPage, script: string) =>
    page.runInPage(script).catch((failure: unknown) => {
      throw barrier.isClosed() ? new Error(FAILED_LATER) : failure;
    });

  try {
    return await shell.withHiddenPage(
      {
        width,
        height,
        signal,
        film: transparent ? 'transparent' : 'opaque',
        mayRequest,
        relay: barrier.relay,
        onTrouble,
      },
      async (page) => {
        origin = await page.serve(serve);
        await load(page, `${origin}/${basename(file)}`);
        hasLoaded = true;
        const sounds = await readSounds(page);
        const frames = await takeFrames(page, options);
        return { frames, sounds: sounds.map(asTold) };
      },
    );
  } catch (failure) {
    if (signal?.aborted) throw cancelled();
    throw failure;
  } finally {
    over.abort();
  }

  function asTold(sound: PageAudio): PageSound {
    const file = sound.src.startsWith(`${origin}/`) ? assetAt(sound.src) : undefined;
    if (file) return { ...sound, file, src: `${origin}/assets/${assetNameIn(sound.src)}` };
    return barrier.isClosed() ? { ...sound, src: '' } : sound;
  }

  async function takeFrames(page: HiddenPage, { onFrame, onProgress }: FrameOptions): Promise<number> {
    const frames = Math.max(1, Math.round(seconds * fps));
    let taken: Promise<unknown> = Promise.resolve();
    let last: { look: unknown; picture: Buffer } | undefined;
    for (let index = 0; index < frames; index++) {
      const time = (index * 1000) / fps;
      // the last picture is used again while the look that the page reports in `__qvLook` stays the same
      const sought = runInPage(page, `__qvSeekAsync(${time}).then(() => globalThis.__qvLook)`);
      const look = await within(LIMITS.seekMs, sought, `a page was not ready for its picture at ${time} ms`);
      const isSame = typeof look === 'string' && last?.look === look;
      const picture = isSame && last ? last.picture : await pictureOf(page, width, height);
      last = { look, picture };
      await taken; // the encoder was reading the previous frame while this one was drawn
      taken = Promise.resolve(onFrame(picture, index));
      taken.catch(() => {}); // a failure is thrown by the next `await taken`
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
  // a page that isn't ready in time is drawn as far as it has loaded
  await within(LIMITS.readyMs, ready, '').catch(() => {});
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
