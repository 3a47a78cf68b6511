// Finds out whether a document is ready for capture: whether it is drawn completely and doesn't ask for a sign-in.
import { wordsOnPages } from '../page-words.ts';
import { withoutClock } from './shared/clock.ts';
import { READOUT } from './shared/deep.ts';
import { childrenOf, textsOf } from './shared/plain.ts';

const SILENT = /^(?:SCRIPT|STYLE|LINK|META|TEMPLATE|NOSCRIPT)$/i;
const MOST_ELEMENTS = 6000;
const SHOWS = /^(?:IMG|CANVAS|SVG|VIDEO|IFRAME|INPUT|SELECT|TEXTAREA|BUTTON)$/i;

/** Elements that count as content, besides texts. Other elements are decoration, which may never stop moving. */
const BRINGS = /^(?:IMG|VIDEO|IFRAME|INPUT|SELECT|TEXTAREA|BUTTON|SUMMARY)$/i;

interface ReadinessSample {
  size: number;
  signature: number;
  layout_signature: number;
  loading: boolean;
  busy_reasons: Record<string, number>;
  blank: boolean;
  /** Whether the page shows nothing but signs that it is loading. */
  only_loading: boolean;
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

/** Whether the page is empty. A page with too many elements to check doesn't count as empty. */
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

const LOADING_SIGNS = '[aria-busy="true"], [role="progressbar"]:not([aria-valuenow])';
const LOADING_CLASS = /(?:^|[\s_-])(?:spinner|loader)(?=$|[\s_-])|skeleton/i;
const SAYS_LOADING = new RegExp(`…$|\\.\\.\\.$|\\bloading\\b|${wordsOnPages('loading')}`, 'i');
const MOST_SAID = 60;

/**
 * Whether an element is a placeholder for content that is still loading: it has a class for such elements, and is empty
 * or says that it is loading.
 */
function standsForContent(element: Element): boolean {
  if (!LOADING_CLASS.test(element.getAttribute('class') ?? '')) return false;
  if (element.querySelector('input, select, textarea, button, a[href], iframe')) return false;
  const said = (element.textContent ?? '').trim();
  return !said || (said.length <= MOST_SAID && SAYS_LOADING.test(said));
}

function showsLoading(): boolean {
  return [...document.querySelectorAll(LOADING_SIGNS)].slice(0, 200).some((element) => {
    const isSeen = element.checkVisibility?.({ opacityProperty: true, visibilityProperty: true }) ?? true;
    const { width, height } = element.getBoundingClientRect();
    return isSeen && width > 1 && height > 1 && !isHidden(element);
  });
}

/** Elements with endless animations, ignored in comparisons because they always change. */
const endlesslyMoved = () =>
  new Set(
    (document.getAnimations?.() ?? []).flatMap(({ effect }) =>
      effect instanceof KeyframeEffect && effect.target && effect.getComputedTiming().endTime === Infinity
        ? effect.target
        : [],
    ),
  );

export function swPageReadiness(): ReadinessSample {
  const busy_reasons: Record<string, number> = {};
  const busy = (reason: string) => (busy_reasons[reason] = (busy_reasons[reason] ?? 0) + 1);
  const content = makeSignature();
  const layout = makeSignature();
  const endless = endlesslyMoved();
  let budget = MOST_ELEMENTS;
  let isBare = true;

  function walk(element: Element, isMoved = false, isInSign = false) {
    const moves = isMoved || endless.has(element);
    const isOut = endless.has(element) ? SILENT.test(element.tagName) : isSkipped(element);
    if (budget-- <= 0 || isOut || element.getAttribute('role') === 'timer') return;
    const { left, top, width, height, bottom } = element.getBoundingClientRect();
    const isSign = standsForContent(element);
    if (width > 1 && height > 1) {
      const own = element.ownerDocument.defaultView ?? window;
      const texts = wordsOf(element);
      const brings = BRINGS.test(element.tagName) || texts.some(Boolean);
      if (brings) content.mix(element.tagName);
      if (brings && !isSign && !isInSign) isBare = false;
      const still = texts.map(withoutClock);
      const place = [left + own.scrollX, top + own.scrollY, width, height].map(Math.round);
      // the size of a clock is ignored, since its next digit may be wider
      const isTicking = still.join() !== texts.join();
      if (brings && !moves && !isTicking) layout.mix(place.join(','));
      still.forEach(content.mix);
      for (const name of ['aria-expanded', 'aria-selected']) content.mix(element.getAttribute(name) ?? '');
      if (element.getAttribute('aria-busy') === 'true') busy('aria_busy');
      if (element.getAttribute('role') === 'progressbar' && !element.hasAttribute('aria-valuenow'))
        busy('progressbar');
      if (isSign) busy('loading_class');
      if (element.tagName === 'IMG' && bottom > 0 && top < own.innerHeight)
        checkImage(element as HTMLImageElement);
      if (element.tagName === 'IFRAME') checkFrame(element as HTMLIFrameElement);
    }
    for (const inner of allBelow(element)) walk(inner, moves, isSign || isInSign);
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
    only_loading: Object.keys(busy_reasons).length > 0 && isBare,
    document_complete: document.readyState === 'complete',
  };
}
