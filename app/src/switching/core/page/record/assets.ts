// Lists the files that the page shows or uses. Doesn't load or play any.
import { decoded, withoutFragment } from '../../../../shared/web-address.ts';
import { deepClosest, deepQ, rootOf } from '../shared/deep.ts';
import { visible } from '../shared/sight.ts';
import { short } from '../shared/text.ts';
import { hashString as hash } from '../../url-identity.ts';
import { capped, cssPath, cuts, isWeb, labelOf, rectOf, resolved } from './common.ts';
import { readableRules, type SeenImages } from './look.ts';

export interface Asset {
  url: string;
  kind: string;
  rect?: number[];
  alt?: string;
  in_header?: boolean;
  family?: string;
}

export function collectAssets(masks: SeenImages, backgrounds: SeenImages) {
  const assets = new Map<string, Asset>();
  function add(url: string, kind: string, more: Partial<Asset> = {}) {
    if (!url || /^(?:data|blob):/i.test(url) || assets.has(url)) return;
    if (assets.size < 200) assets.set(url, { url, kind, ...more });
    if (assets.size >= 200) cuts.any = true;
  }
  const links = (selector: string) =>
    [...document.querySelectorAll(selector)].map((one) => resolved(one.getAttribute('href')));
  links('link[rel~="icon"], link[rel="apple-touch-icon"]').forEach((url) => add(url, 'favicon'));
  links('link[rel="stylesheet"]').forEach((url) => add(url, 'stylesheet'));

  for (const image of deepQ('img[src], img[srcset], picture img') as HTMLImageElement[]) {
    const { currentSrc } = image;
    if (!visible(image)) continue;
    const { width, height } = image.getBoundingClientRect();
    add(resolved(currentSrc || image.getAttribute('src')), width <= 64 && height <= 64 ? 'icon' : 'img', {
      alt: short(image.getAttribute('alt'), 80),
      rect: rectOf(image),
      in_header: image.closest('header, nav, [role=banner], .logo, #logo') !== null,
    });
  }
  for (const [url, rect] of backgrounds) add(url, 'bg', { rect });
  for (const [url, rect] of masks) add(url, 'mask', { rect });
  for (const sheet of document.styleSheets)
    for (const rule of readableRules(sheet)) {
      if (!(rule instanceof CSSFontFaceRule)) continue;
      const file = /url\(\s*["']?([^"')]+)/.exec(rule.style.getPropertyValue('src'))?.[1];
      const family = short(rule.style.getPropertyValue('font-family'), 60);
      add(resolved(file, sheet.href ?? document.baseURI), 'font', { family });
    }

  const inline_svgs = inlineSvgs();
  const svg_references = svgReferences((url) => add(url, 'svg-sprite'));
  const media = players((url, rect) => add(url, 'poster', { rect }));
  return { assets: [...assets.values()], inline_svgs, svg_references, media };
}

function inlineSvgs() {
  const found = new Map<string, object>();
  for (const svg of deepQ('svg')) {
    if (found.size === 40) break;
    const markup = svg.outerHTML;
    if (!visible(svg) || markup.length > 6000) continue;
    const key = hash(markup);
    if (!found.has(key)) found.set(key, { hash: key, svg: markup, rect: rectOf(svg) });
  }
  return [...found.values()];
}

function svgReferences(addSprite: (url: string) => void) {
  const saved = new Set<string>();
  let budget = 160_000;
  return capped(deepQ('svg use'), 120).flatMap((use) => {
    const svg = deepClosest(use, 'svg');
    if (!svg || !visible(svg)) return [];
    const href = resolved(use.getAttribute('href') || use.getAttribute('xlink:href'));
    if (!isWeb(href)) return [];
    const fragment = href.split('#')[1] ?? '';
    const local = withoutFragment(href) === withoutFragment(location.href);
    const reference = {
      href,
      fragment,
      local,
      definition: '',
      definition_ref: '',
      missing: false,
      truncated: false,
    };
    if (!local) addSprite(withoutFragment(href));
    else if (fragment) {
      const id = CSS.escape(decoded(fragment));
      const target = rootOf(use).querySelector(`#${id}`);
      reference.missing = !target || !/^(?:symbol|svg|g|path)$/i.test(target.tagName);
      if (target && !reference.missing) {
        reference.definition_ref = href;
        if (!saved.has(href)) {
          const room = Math.min(12_000, budget);
          reference.definition = target.outerHTML.slice(0, room);
          reference.truncated = target.outerHTML.length > room;
          budget -= reference.definition.length;
          saved.add(href);
        }
      }
    }
    if (reference.missing || reference.truncated) cuts.any = true;
    return [reference];
  });
}

const webAddress = (address: string | null | undefined) => {
  const full = resolved(address);
  return isWeb(full) ? full : '';
};

function players(addPoster: (url: string, rect: number[]) => void) {
  return capped(deepQ('video, audio').filter(visible) as HTMLMediaElement[], 40).map((player) => {
    const playing = player.currentSrc || player.getAttribute('src') || '';
    const named = [
      { url: webAddress(playing), type: player.getAttribute('type') ?? '' },
      ...[...player.querySelectorAll('source')].map((one) => ({
        url: webAddress(one.getAttribute('src')),
        type: one.type,
      })),
    ].filter(({ url }, at, all) => url && all.findIndex((one) => one.url === url) === at);
    const tracks = [...player.querySelectorAll('track')];
    const poster = webAddress(player.getAttribute('poster'));
    if (poster) addPoster(poster, rectOf(player));
    const stream_unavailable = /^(?:blob|data):/i.test(playing);
    const truncated = named.length > 20 || tracks.length > 20;
    if (stream_unavailable || truncated) cuts.any = true;
    return {
      kind: player.tagName.toLowerCase(),
      selector: cssPath(player),
      label: labelOf(player),
      sources: named.slice(0, 20),
      poster,
      controls: player.controls,
      autoplay: player.autoplay,
      loop: player.loop,
      muted: player.muted,
      preload: player.preload,
      tracks: tracks.slice(0, 20).map((track) => ({
        kind: track.kind,
        language: track.srclang,
        label: short(track.label, 80),
        url: webAddress(track.getAttribute('src')),
        default: track.default,
      })),
      stream_unavailable,
      truncated,
    };
  });
}
