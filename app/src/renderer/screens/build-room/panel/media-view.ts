// Shows an image, a video or a sound: in its own tab, in a comparison, or in a review.
import { endMedia } from '../../../shared/end-media.ts';
import { minutesAndSeconds } from '../../../shared/platform-time.ts';
import { fill, h } from '../../host/index.ts';
import { button, type MakingContext } from '../../kits/making/index.ts';
import { kindWord, type Result } from '../model/result.ts';
import { t } from '../words.ts';

const SLOW_MS = 20_000;
const ZOOM = { least: 0.5, most: 3, step: 0.25 };

interface Around {
  compose(text: string): void;
  /** Starts a comment on the moment that is on display, `seconds` after the beginning. */
  onCue?(seconds: number): void;
}

interface MediaView {
  node: HTMLElement;
  /** Jumps to a moment. Does nothing before the length of the media is known. */
  seek(seconds: number): void;
  /** Frees the loaded media. */
  leave(): void;
}

const PICTURE_TYPES: Record<string, string> = { png: 'image/png', webp: 'image/webp', gif: 'image/gif' };

/** The moment of a comment as text, such as "62:05". Parts of a second are dropped. */
export const cueTime = (seconds: number) => minutesAndSeconds(Math.floor(seconds) * 1000);

export function mediaView(ctx: MakingContext, result: Result, { compose, onCue }: Around): MediaView {
  const { kind, path, url } = result;
  const isPicture = kind === 'image';
  let media: HTMLImageElement | HTMLMediaElement | undefined;
  let address = '';
  let zoom = 1;
  let rotation = 0;
  let stopSlow = () => {};
  const begin = ctx.newest();

  const status = h('.wr-media-status', { role: 'status' });
  const stage = h('.wr-stage');
  const info = h('p.ns-faint');
  const shownZoom = h('span.ns-faint');
  const small = { kind: 'plain', small: true } as const;
  const closer = button('+', () => turn(zoom + ZOOM.step), { ...small, title: t('cr_wr_md_zoom_in') });
  const farther = button('−', () => turn(zoom - ZOOM.step), { ...small, title: t('cr_wr_md_zoom_out') });
  const cue = button(t('cr_wr_md_cue'), markCue, { ...small, icon: 'clock' });
  cue.disabled = true;
  for (const [one, name] of [
    [closer, 'cr_wr_md_zoom_in'],
    [farther, 'cr_wr_md_zoom_out'],
  ] as const)
    one.ariaLabel = t(name);
  const controls = isPicture
    ? [
        closer,
        farther,
        button(t('cr_wr_md_fit'), () => turn(1, 0), small),
        button('', () => turn(zoom, (rotation + 90) % 360), {
          ...small,
          icon: 'refresh',
          title: t('cr_wr_md_rotate'),
        }),
        shownZoom,
      ]
    : [onCue && cue];
  const node = h('.wr-media', status, h('.ns-row', { 'data-each-click': '' }, controls), stage, info);

  function turn(to: number, degrees = rotation) {
    zoom = Math.min(ZOOM.most, Math.max(ZOOM.least, to));
    rotation = degrees;
    closer.disabled = zoom === ZOOM.most;
    farther.disabled = zoom === ZOOM.least;
    fill(shownZoom, `${Math.round(zoom * 100)}%`);
    if (!media) return;
    media.style.inlineSize = `${zoom * 100}%`;
    media.style.rotate = `${rotation}deg`;
  }

  function markCue() {
    if (!(media instanceof HTMLMediaElement)) return;
    media.pause();
    onCue?.(media.currentTime || 0);
  }

  const help = (word: 'cr_wr_md_slow' | 'ck_file_load_failed') => [
    h(
      'p',
      {
        class: word === 'ck_file_load_failed' && 'ck-error',
        role: word === 'ck_file_load_failed' && 'alert',
      },
      t(word),
    ),
    h(
      '.ns-row',
      button(t('request_retry'), load, small),
      button(t('cr_wr_md_request_link'), () => compose(`${t('cr_wr_md_request_text')}\n${url}`), small),
    ),
  ];

  /** The address of the media. The owner's uploads need the owner's session, so the main process loads them. */
  async function sourceOf() {
    if (!path.startsWith('/api/uploads/')) return url;
    if (!isPicture) return (await ctx.binary('GET', path)).url;
    const ending = /\.(\w+)(\?|$)/.exec(path)?.[1]?.toLowerCase() ?? '';
    const picture = await ctx.picture(path, PICTURE_TYPES[ending] ?? 'image/jpeg');
    if (!picture) throw new Error('The picture was not found');
    return picture;
  }

  async function load() {
    const isWanted = begin();
    release();
    fill(status, h('span.load-note', h('span.spinner'), t('loading_short')));
    fill(info);
    stage.hidden = true;
    stopSlow = ctx.later(SLOW_MS, () => isWanted() && fill(status, help('cr_wr_md_slow')));
    function fail() {
      if (!isWanted()) return;
      stopSlow();
      stage.hidden = true;
      fill(status, help('ck_file_load_failed'));
    }
    function show(text: string) {
      if (!isWanted()) return;
      stopSlow();
      stage.hidden = false;
      fill(status);
      fill(info, text);
    }

    let source: string;
    try {
      source = await sourceOf();
    } catch {
      return fail();
    }
    if (!isWanted()) {
      if (source.startsWith('blob:')) URL.revokeObjectURL(source);
      return;
    }
    address = source;
    if (isPicture) {
      const picture = h('img', { alt: result.title || kindWord('image'), referrerPolicy: 'no-referrer' });
      picture.onload = () => {
        show(`${t('cr_wr_md_resolution')}: ${picture.naturalWidth} × ${picture.naturalHeight}`);
        turn(zoom);
      };
      media = picture;
    } else {
      const player = h(kind === 'audio' ? 'audio' : 'video', { controls: true, preload: 'metadata' });
      player.ariaLabel = result.title || kindWord(kind);
      player.onloadedmetadata = () => {
        const { duration } = player;
        show(Number.isFinite(duration) ? `${t('cr_wr_md_duration')}: ${cueTime(duration)}` : '');
        cue.disabled = false;
      };
      media = player;
    }
    media.onerror = fail;
    media.src = source;
    fill(stage, media);
  }

  function release() {
    stopSlow();
    if (media instanceof HTMLMediaElement) endMedia(media);
    if (address.startsWith('blob:')) URL.revokeObjectURL(address);
    media = undefined;
    address = '';
    cue.disabled = true;
    fill(stage);
  }

  turn(1);
  void load();
  return {
    node,
    seek(seconds) {
      if (media instanceof HTMLMediaElement && Number.isFinite(media.duration))
        media.currentTime = Math.min(media.duration, Math.max(0, seconds));
    },
    leave() {
      begin();
      release();
    },
  };
}
