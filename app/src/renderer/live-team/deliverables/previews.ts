// Small pictures for the tiles of the deliverables, each loaded when its tile is nearly in view. `inLane` limits how
// many load at once: otherwise they would take all connections, and the page also needs some to ask for the agents'
// news.
import { endMedia } from '../../shared/end-media.ts';
import { h } from '../../shared/h.ts';
import { whenNear } from '../../shared/when-near.ts';
import { picture } from '../card-parts/faces.ts';
import { ico } from '../page/icons.ts';
import { inLane } from '../page/platform-access.ts';
import { extOf, isPage, mediaKind, ownPath, platformRel } from './addresses.ts';
import type { Deliverable } from './artifacts.ts';
import { ownUrl } from './own-files.ts';

const LONGEST_WAIT = 20_000;

let tiles: ReturnType<typeof whenNear> | undefined;

function whenTileNear(tile: Element, load: () => unknown) {
  tiles ??= whenNear('300px');
  tiles.watch(tile, load);
}

/** Forgets all tiles. Call before drawing the tiles again. */
export const forgetTiles = () => tiles?.forgetAll();

export function outThumb({ kind, url }: Deliverable): HTMLElement {
  const [own, open] = [ownPath(url), platformRel(url)];
  const names = { file: 'doc', image: 'image', video: 'play', site: 'globe' } as const;
  const tag =
    kind === 'site'
      ? own
        ? ''
        : (URL.parse(url, location.origin)?.hostname ?? '')
      : extOf(url).toUpperCase();
  const thumb = h(`.out-thumb.${kind}`, ico(names[kind]), tag && h('small', { dir: 'ltr' }, tag));
  if (kind === 'image' && !isPage(url) && (own || open)) {
    whenTileNear(thumb, async () => {
      const image = own
        ? await ownUrl(own).then(picture, () => '') // if reading fails, the tile keeps its icon
        : await inLane('read', () => loaded(picture(open)));
      thumb.append(image);
    });
  } else if (kind === 'video' && open && mediaKind(url) === 'video') {
    whenTileNear(thumb, () =>
      inLane('read', () => firstFrame(open)).then((frame) => frame && thumb.prepend(frame)),
    );
  }
  return thumb;
}

const ended = (element: HTMLElement, ...events: string[]) =>
  new Promise<string>((resolve) => {
    setTimeout(resolve, LONGEST_WAIT, 'late');
    for (const name of events) element.addEventListener(name, () => resolve(name), { once: true });
  });

async function loaded(image: HTMLImageElement) {
  image.loading = 'eager';
  await ended(image, 'load', 'error');
  return image;
}

/** Makes a still picture of a video, to show instead of the video: a paused video would keep its connection. */
async function firstFrame(address: string): Promise<HTMLElement | undefined> {
  const video = h('video', { muted: true, preload: 'auto', playsInline: true, src: `${address}#t=0.1` });
  const came = await ended(video, 'loadeddata', 'error');
  const { videoWidth: width, videoHeight: height } = video;
  const still = h('canvas', { width, height });
  if (came === 'loadeddata' && width) still.getContext('2d')?.drawImage(video, 0, 0);
  endMedia(video);
  return came === 'loadeddata' && width ? still : undefined;
}
