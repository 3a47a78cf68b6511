// A preview of a post on a network: as one of many in the feed, or filling the screen of a phone.
import './preview.css';
import { endMedia } from '../../../shared/end-media.ts';
import { isAsShown } from '../../../controls/as-shown.ts';
import { tabBar } from '../../../controls/tabs.ts';
import { iconEl } from '../../../look/icons.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, type ScreenContext } from '../../host/index.ts';
import {
  accountPicture,
  failureText,
  icon,
  networkLabel,
  type SocialAccount,
} from '../../kits/social/index.ts';
import type { Kind } from '../records.ts';
import type { HubCalls } from '../routes.ts';
import { captionPreview } from '../rules/caption-preview.ts';
import { t } from '../words.ts';

export const PREVIEW_NETWORKS = ['instagram', 'tiktok', 'youtube'];

/** The content of a post. Without a `version` there is no picture or video yet. */
interface PreviewData {
  caption: string;
  kind: Kind;
  isApproved: boolean;
  account: SocialAccount | undefined;
  version: { number: number; media: string; poster: string; isPicture: boolean } | undefined;
}

export interface PreviewOf {
  /** The content of a post that is being written. If this is set, nothing is loaded. */
  draft?: PreviewData;
  item?: string;
  /** The network of the preview. Without a network, the owner chooses among `choices`. */
  network?: string;
  choices?: readonly string[];
  account?: string;
  /** Whether the owner still has to choose one of several accounts. */
  lacksChoice?: boolean;
  format?: string;
  /** Any change of this text loads the preview again. */
  state?: string;
}

const looks = {
  instagram: { reel: 'Reels', acts: ['heart', 'message', 'send', 'more'], follow: () => t('preview.follow') },
  tiktok: { reel: 'For You', acts: ['heart', 'message', 'bookmark', 'share'], follow: () => '' },
  youtube: { reel: 'Shorts', acts: ['heart', 'message', 'share'], follow: () => t('preview.subscribe') },
};
const lookOf = (network: string) => looks[network as keyof typeof looks] ?? looks.instagram;

/** `loaded` is called whenever a preview has come, or has failed to. */
export function postPreview(ctx: ScreenContext, calls: HubCalls, first: PreviewOf, loaded = () => {}) {
  let of = first;
  let network = of.network ?? of.choices?.[0] ?? PREVIEW_NETWORKS[0]!;
  let data: PreviewData | undefined;
  let trouble = '';
  let isLoading = false;
  let isUnfolded = false;
  let isMuted = true;
  let ratio = 0.8;
  const begin = ctx.newest();
  const whenAsked = whenDifferent();
  const whenOtherChoices = whenDifferent();
  /** The shown picture or video, reused so that a playing video goes on when the preview is redrawn. */
  let kept: { key: string; element: HTMLVideoElement | HTMLImageElement } | undefined;

  const choices = h('div');
  const phone = h('.hub-phone', { dir: 'ltr', role: 'group' });
  const notes = h('.ns-stack.ns-faint');
  const node = h('.ns-stack', choices, phone, notes);

  function load() {
    const { item = '', account, state, draft } = of;
    whenAsked([item, network, account, state, !!draft], async () => {
      const isWanted = begin();
      isLoading = !draft && !!item;
      if (!isLoading) return;
      trouble = '';
      isUnfolded = false;
      try {
        const answer = await calls.preview(item, network, account);
        if (!isWanted()) return;
        data = answer;
      } catch (failure) {
        if (!isWanted()) return;
        data = undefined;
        trouble = failureText(failure, t('genericError'));
      }
      isLoading = false;
      draw();
      loaded();
    });
  }

  function drawChoices() {
    const offered = of.network ? [] : (of.choices ?? PREVIEW_NETWORKS);
    whenOtherChoices(offered, () => {
      if (offered.length < 2) return void fill(choices);
      const tabs = tabBar(
        offered.map((id) => ({ id, label: networkLabel(id) })),
        ({ id }) => {
          if (id === network) return;
          network = id;
          load();
          draw();
        },
      );
      tabs.node.ariaLabel = t('preview.title');
      tabs.select(network);
      fill(choices, tabs.node);
    });
  }

  function mediaOf(layout: 'feed' | 'phone', version: NonNullable<PreviewData['version']>) {
    const key = `${layout} ${version.media}`;
    if (kept?.key === key) return kept.element;
    end();
    const src = ctx.media(version.media || version.poster);
    if (version.isPicture) {
      const picture = h('img', { src, alt: '' });
      picture.onload = () => fit(picture.naturalWidth, picture.naturalHeight);
      kept = { key, element: picture };
      return picture;
    }
    const poster = version.poster && ctx.media(version.poster);
    const video = h('video', { src, poster, preload: 'metadata', playsInline: true });
    video.muted = true;
    video.onloadedmetadata = () => fit(video.videoWidth, video.videoHeight);
    if (layout === 'feed') video.controls = true;
    else {
      video.loop = true;
      video.muted = isMuted;
      video.onclick = () => void (video.paused ? video.play().catch(() => {}) : video.pause());
      video.onplay = video.onpause = draw;
    }
    kept = { key, element: video };
    return video;
  }

  /** A feed shows nothing narrower than 4:5 and nothing wider than 1.91:1. */
  function fit(width: number, height: number) {
    const next = width && height ? Math.min(1.91, Math.max(0.8, width / height)) : ratio;
    phone.style.setProperty('--ratio', String((ratio = next)));
  }

  function end() {
    if (kept?.element instanceof HTMLVideoElement) {
      kept.element.onplay = kept.element.onpause = null;
      endMedia(kept.element);
    }
    kept = undefined;
  }

  function caption(text: string) {
    const { short, full, isCut } = captionPreview(text, network);
    const fold = (label: string) =>
      h(
        'button.ghost.hub-more',
        {
          type: 'button',
          onclick() {
            isUnfolded = !isUnfolded;
            draw();
          },
        },
        label,
      );
    return h(
      'p.hub-caption',
      { dir: 'auto' },
      isUnfolded && isCut ? full : short,
      isCut && [' ', fold(isUnfolded ? t('preview.less') : `… ${t('preview.more')}`)],
    );
  }

  const nothingYet = () =>
    h(
      'p.hub-phone-none',
      { role: trouble ? 'alert' : 'status' },
      trouble || t(now() ? 'preview.noVersion' : 'loading_short'),
    );
  const now = () => of.draft ?? data;

  function drawPhone() {
    const shown = now();
    const version = shown?.version;
    const isText = shown?.kind === 'text' && !version && !trouble;
    const { account } = shown ?? {};
    const handle = (account?.username || account?.display_name || networkLabel(network)).replace(/^@/, '');
    const look = lookOf(network);
    const isFeed = of.format
      ? of.format === 'post'
      : shown?.kind === 'text' || (version ? version.isPicture : !!shown && shown.kind !== 'video');
    const acts = (names: string[]) =>
      h(
        '.hub-acts',
        { ariaHidden: 'true' },
        names.map((name) => icon(name, 20)),
      );
    const picture = (size: number) => accountPicture(account, { platform: network, size, badge: false });
    if (!version) end();

    if (isFeed) {
      const box = !isText && h('.hub-feed-media', version ? mediaOf('feed', version) : nothingYet());
      const words = shown && caption(shown.caption);
      const first = network === 'instagram' ? 'heart' : 'thumbsUp';
      const row = acts([first, 'message', network === 'instagram' ? 'send' : 'share']);
      phone.className = 'hub-phone feed';
      delete phone.dataset.theme;
      return fill(
        phone,
        h('.hub-phone-head', h('b', networkLabel(network))),
        h('.hub-phone-head', picture(32), h('b', handle)),
        network === 'instagram' ? [box, row, words] : [words, box, row],
      );
    }

    const media = version && mediaOf('phone', version);
    const video = media instanceof HTMLVideoElement ? media : undefined;
    const follow = look.follow();
    phone.className = 'hub-phone full';
    phone.dataset.theme = 'dark'; // text over a video is light, whatever the window's theme
    return fill(
      phone,
      h(
        '.hub-screen',
        media ?? (isText ? h('p.hub-screen-text', { dir: 'auto' }, shown.caption) : nothingYet()),
      ),
      h(
        '.hub-phone-head',
        h('b', of.format === 'story' ? t('formats.story') : look.reel),
        video && soundButton(video),
      ),
      video?.paused &&
        h(
          'button.hub-play',
          { type: 'button', ariaLabel: t('review.play'), onclick: () => void video.play().catch(() => {}) },
          iconEl('play', 28),
        ),
      acts(look.acts),
      h(
        '.hub-phone-foot',
        h(
          '.hub-phone-name',
          picture(30),
          h('b', network === 'instagram' ? handle : `@${handle}`),
          follow && h('span.hub-follow', follow),
        ),
        shown && !isText && caption(shown.caption),
        network === 'tiktok' &&
          h('span.hub-sound', icon('music', 14), t('preview.originalSound', { a: handle })),
      ),
    );
  }

  function soundButton(video: HTMLVideoElement) {
    return h(
      'button.ghost.tiny-btn',
      {
        type: 'button',
        ariaLabel: t(isMuted ? 'preview.sound' : 'preview.mute'),
        onclick() {
          video.muted = isMuted = !isMuted;
          draw();
        },
      },
      iconEl(isMuted ? 'soundOff' : 'sound', 18),
    );
  }

  function draw() {
    if (ctx.signal.aborted) return;
    drawChoices();
    const focusedName = phone.contains(document.activeElement) && document.activeElement?.className;
    drawPhone();
    phone.ariaLabel = t('preview.phoneLabel', { p: networkLabel(network) });
    if (focusedName)
      phone.querySelector<HTMLElement>(`button.${focusedName.split(' ').at(-1)}, button`)?.focus();
    const shown = now();
    fill(
      notes,
      shown?.version && !shown.isApproved && h('p', t('preview.notApproved', { n: shown.version.number })),
      shown && !shown.account && !of.lacksChoice && h('p', t('preview.noAccount')),
      h('p', t('preview.exact')),
    );
  }

  /** Call this before planning a post. If the content isn't as shown any more, shows it anew and returns false. */
  async function isStillSo(): Promise<boolean> {
    const { item, account, draft } = of;
    if (draft || !item || !data) return true;
    let now = data;
    const contentOf = ({ caption, version }: PreviewData) => ({ caption, version: version?.number });
    return isAsShown(node, {
      seen: contentOf(data),
      read: async () => contentOf((now = await calls.preview(item, network, account))),
      show() {
        data = now;
        draw();
      },
    });
  }

  ctx.onLeave(end);
  load();
  draw();
  const whenOther = whenDifferent(first);
  return {
    node,
    isStillSo,
    /** Whether the owner still sees an earlier version, or the post as it is on another network. */
    isBehind: () => isLoading && !!data,
    update(next: PreviewOf) {
      whenOther(next, () => {
        if (next.network && next.network !== of.network) network = next.network;
        of = next;
        load();
        draw();
      });
    },
  };
}
