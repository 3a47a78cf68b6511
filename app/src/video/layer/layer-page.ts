/** Builds one transparent page for the whole video, with the captions and all overlays that are pages. */
import { escapeHtml } from '../../shared/short-text.ts';
import { withClock } from '../pages/clock.ts';
import type { HtmlOverlay, VideoCaptions } from '../plan/video-plan.ts';
import { captionLayout, captionPages, isVertical, type CaptionPage } from './captions.ts';
import { runLayer, type LayerData } from './layer-script.ts';

interface LayerOptions {
  width: number;
  height: number;
  /** The captions, whose words are timed on the final timeline. */
  captions: VideoCaptions | null;
  overlays: HtmlOverlay[];
  /** The address of style sheets for web fonts. If it is empty, no web fonts are loaded. */
  fontService?: string;
}

/** The app's own fonts. The page gets them as assets with these names. */
export const captionFonts = ['heebo-hebrew-wght-normal.woff2', 'heebo-latin-wght-normal.woff2'] as const;

const HEBREW = 'U+0307-0308,U+0590-05FF,U+200C-2010,U+20AA,U+25CC,U+FB1D-FB4F';

/**
 * The page's HTML. The caller must add the page's clock by `withClock`. Overlays that are pages have their own already.
 */
export function buildLayerPage({ width, height, captions, overlays, fontService }: LayerOptions): string {
  const vertical = isVertical(width, height);
  const pages = captionPages(captions?.words ?? [], {
    maxWords: captions?.max_words || (vertical ? 3 : 6),
    maxChars: vertical ? 20 : 42,
  });
  const keywords = new Set(captions?.highlight.map(normalize).filter(Boolean));
  const family = fontFor(captions, pages);
  const style = captions?.style ?? 'bold';
  const data: LayerData = {
    pages: pages.map(({ start, end, rtl, words }) => [
      start,
      end,
      rtl ? 1 : 0,
      words.map(({ text, start, end }) => [text, start, end, keywords.has(normalize(text)) ? 1 : 0]),
    ]),
    overlays: overlays.map(({ start, duration }, index) => [`ov${index}`, start, duration]),
    style,
  };
  const query = `family=${encodeURIComponent(family)}:wght@600;700;800;900&display=block`;
  const frames = overlays.map(({ html, transparent }, index) => {
    const page = escapeHtml(withClock(transparentPage(html, transparent)));
    return `<iframe id="ov${index}" scrolling="no" srcdoc="${page}"></iframe>`;
  });
  return `<!doctype html>
<html><head><meta charset="utf-8">
${fontService ? `<link rel="stylesheet" href="${escapeHtml(`${fontService}/css2?${query}`)}">` : ''}
<style>${sheet(width, height, captions, family)}</style></head>
<body class="${style}">${frames.join('')}<div id="captions"></div>
<script>(${runLayer.toString()})(${JSON.stringify(data).replaceAll('<', '\\u003c')})</script></body></html>`;
}

/** If `transparent` is true, removes the page's background, which would hide the video. */
function transparentPage(html: string, transparent: boolean): string {
  if (!transparent) return html;
  const rule = '<style>html, body { background: transparent !important; }</style>';
  const at = html.search(/<\/head>/i);
  return at < 0 ? rule + html : html.slice(0, at) + rule + html.slice(at);
}

/** The word without vowel marks and punctuation, in lower case, to compare it with keywords. */
const normalize = (text: string) =>
  text
    .toLowerCase()
    .replace(/[\u0591-\u05C7]/g, '')
    .replace(/[^\p{L}\p{N}]/gu, '');

function fontFor(captions: VideoCaptions | null, pages: CaptionPage[]): string {
  if (captions?.font) return captions.font;
  return !captions || pages.some(({ rtl }) => rtl) ? 'Heebo' : 'Montserrat';
}

function sheet(width: number, height: number, captions: VideoCaptions | null, family: string): string {
  const { position, size, color = '#FFFFFF', accent = '#FFD400' } = captions ?? {};
  const { fontPx, bottomPx, centered, maxWidthPx } = captionLayout(width, height, position, size);
  const [hebrew, latin] = captionFonts.map(
    (file) => `font-family: Heebo; font-weight: 100 900; src: url(assets/${file}) format('woff2')`,
  );
  return `
@font-face { ${latin} }
@font-face { ${hebrew}; unicode-range: ${HEBREW} }
html, body { margin: 0; width: ${width}px; height: ${height}px; overflow: hidden; background: transparent }
iframe { position: absolute; top: 0; left: 0; width: ${width}px; height: ${height}px; border: 0; background: transparent; visibility: hidden }
#captions { position: absolute; left: 0; width: 100%; display: flex; justify-content: center; pointer-events: none;
  ${centered ? 'top: 0; height: 100%; align-items: center' : `bottom: ${bottomPx}px; align-items: flex-end`} }
.box { display: flex; flex-wrap: wrap; justify-content: center; align-items: baseline; gap: 0.06em 0.34em; box-sizing: border-box;
  max-width: ${maxWidthPx}px; color: ${color}; font: 800 ${fontPx}px/1.14 '${family}', Heebo, Rubik, 'Segoe UI', Arial, sans-serif;
  transform-origin: 50% 100% }
.box span { display: inline-block; white-space: nowrap; unicode-bidi: isolate; transform-origin: 50% 70% }
.bold span, .karaoke span { -webkit-text-stroke: 0.16em #000; paint-order: stroke fill; text-shadow: 0 0.06em 0.22em rgb(0 0 0 / 55%) }
.karaoke .later { opacity: 0.42 }
.clean .box { font-weight: 700 }
.clean span { text-shadow: 0 0.04em 0.16em rgb(0 0 0 / 85%), 0 0 0.5em rgb(0 0 0 / 35%) }
.boxed .box { padding: 0.14em 0.46em 0.2em; border-radius: 0.3em; background: rgb(10 10 12 / 72%) }
.keyword { color: ${accent} }
.bold .active, .karaoke .active { color: ${accent} }
.clean .active, .boxed .active { color: ${color} }`;
}
