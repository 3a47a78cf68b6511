// Whether a document may be captured now: it has finished drawing, and nobody has to sign in first.
import { withoutClock } from './shared/clock.ts';
import { READOUT } from './shared/deep.ts';
import { childrenOf, textsOf } from './shared/plain.ts';

const SILENT = /^(?:SCRIPT|STYLE|LINK|META|TEMPLATE|NOSCRIPT)$/i;
const MOST_ELEMENTS = 6000;
const SHOWS = /^(?:IMG|CANVAS|SVG|VIDEO|IFRAME|INPUT|SELECT|TEXTAREA|BUTTON)$/i;

export interface ReadinessSample {
  size: number;
  signature: number;
  layout_signature: number;
  loading: boolean;
  busy_reasons: Record<string, number>;
  blank: boolean;
  document_complete: boolean;
}

const isSkipped = (element: Element) =>
  SILENT.test(element.tagName) || element.tagName.toLowerCase() === READOUT || isHidden(element);

function isHidden(element: Element): boolean {
  const { display, visibility, opacity } = getComputedStyle(element);
  return display === 'none' || visibility === 'hidden' || Number(opacity) === 0;
}

const wordsOf = (element: Element) => textsOf(element).map(({ data }) => data.trim());

const allBelow = (element: Element) => [...(element.shadowRoot?.children ?? []), ...childrenOf(element)];

/** A page with more than this is taken to show something. */
function showsNothing(): boolean {
  let budget = MOST_ELEMENTS;
  function hasContent(element: Element): boolean {
    if (budget-- <= 0) return true;
    if (isSkipped(element)) return false;
    const { width, height } = element.getBoundingClientRect();
    if (width > 1 && height > 1) {
      const isFilled = getComputedStyle(element).backgroundImage !== 'none';
      if (SHOWS.test(element.tagName) || isFilled || wordsOf(element).some(Boolean)) return true;
    }
    return allBelow(element).some(hasContent);
  }
  const { body } = document;
  return !body || (!wordsOf(body).some(Boolean) && !allBelow(body).some(hasContent));
}

function makeSignature() {
  let hash = 2166136261;
  return {
    mix(text: string) {
      for (const character of text) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619);
    },
    value: () => hash >>> 0,
  };
}

const LOADING_SIGNS = '[aria-busy="true"], [role="progressbar"]:not([aria-valuenow]), [class*="skeleton" i]';

function showsLoading(): boolean {
  return [...document.querySelectorAll(LOADING_SIGNS)].slice(0, 200).some((element) => {
    const isSeen = element.checkVisibility?.({ opacityProperty: true, visibilityProperty: true }) ?? true;
    const { width, height } = element.getBoundingClientRect();
    return isSeen && width > 1 && height > 1 && !isHidden(element);
  });
}

export function swPageReadiness(): ReadinessSample {
  const busy_reasons: Record<string, number> = {};
  const busy = (reason: string) => (busy_reasons[reason] = (busy_reasons[reason] ?? 0) + 1);
  const content = makeSignature();
  const layout = makeSignature();
  let budget = MOST_ELEMENTS;

  function walk(element: Element) {
    if (budget-- <= 0 || isSkipped(element) || element.getAttribute('role') === 'timer') return;
    const { left, top, width, height, bottom } = element.getBoundingClientRect();
    if (width > 1 && height > 1) {
      const own = element.ownerDocument.defaultView ?? window;
      content.mix(element.tagName);
      const texts = wordsOf(element);
      const still = texts.map(withoutClock);
      const place = [left + own.scrollX, top + own.scrollY, width, height].map(Math.round);
      if (still.join() === texts.join()) layout.mix(place.join(',')); // another digit may be wider
      still.forEach(content.mix);
      for (const name of ['aria-expanded', 'aria-selected']) content.mix(element.getAttribute(name) ?? '');
      if (element.getAttribute('aria-busy') === 'true') busy('aria_busy');
      if (element.getAttribute('role') === 'progressbar' && !element.hasAttribute('aria-valuenow'))
        busy('progressbar');
      if (/(?:^|[\s_-])(?:skeleton|spinner|loader)(?=$|[\s_-])/i.test(element.getAttribute('class') ?? ''))
        busy('loading_class');
      if (element.tagName === 'IMG' && bottom > 0 && top < own.innerHeight)
        checkImage(element as HTMLImageElement);
      if (element.tagName === 'IFRAME') checkFrame(element as HTMLIFrameElement);
    }
    allBelow(element).forEach(walk);
  }

  function checkImage(image: HTMLImageElement) {
    if (!image.currentSrc && !image.hasAttribute('src')) return;
    content.mix(image.currentSrc + (image.complete ? 'true' : ''));
    if (!image.complete) busy('image');
  }

  function checkFrame(frame: HTMLIFrameElement) {
    const inside = frame.contentDocument;
    if (!inside || inside.URL === 'about:blank') return;
    if (inside.readyState === 'loading' || inside.fonts?.status === 'loading') busy('frame');
    if (inside.documentElement) walk(inside.documentElement);
  }

  if (showsLoading()) busy('visible_loading_indicator');
  if (document.readyState === 'loading') busy('document');
  const blank = showsNothing();
  if (document.body) walk(document.body);
  if (document.fonts?.status === 'loading') busy('fonts');
  return {
    size: document.body?.innerHTML.length ?? 0,
    signature: content.value(),
    layout_signature: layout.value(),
    loading: Object.keys(busy_reasons).length > 0,
    busy_reasons,
    blank,
    document_complete: document.readyState === 'complete',
  };
}
