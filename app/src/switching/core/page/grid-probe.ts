// Finds out for each list (grid) of a page how its other rows can be reached: by scrolling or with a pager.
import { wordsOnPages } from '../page-words.ts';
import { inactive, isScript, resolved } from './record/common.ts';
import { deepClosest, deepContains, deepQ, deepWalk, upOf } from './shared/deep.ts';
import { discoverGrids, horizontalScrollerOf, scrollerOf, upwards, type Grid } from './shared/grids.ts';
import { childrenOf } from './shared/plain.ts';
import { visible } from './shared/sight.ts';
import { norm, rendered, short } from './shared/text.ts';

type List =
  | 'PAGING_LABELS'
  | 'PAGING_FORWARD'
  | 'PAGING_BACKWARD'
  | 'PAGE_SIZE_LABELS'
  | 'DESTRUCTIVE_LABELS'
  | 'UNSAFE_URL_PATTERNS';

interface GridProbeOptions {
  safety?: Partial<Record<List, string[]>>;
  subAttr?: string;
  stampAttr?: string;
}

export interface PagerCandidate {
  /** The number by which the element can be found in the document. */
  sub: string;
  label: string;
  dir: 'next' | 'prev' | 'page' | 'edge' | 'other';
  href: string;
  tag: string;
  /** The numbers, among the page's controls, of the element and of the controls around it that also turn the page. */
  swids: number[];
}

const PAGERS =
  '[role=navigation][aria-label*="aginat" i], .pagination, [class*="paginat"], [class*="pager"], ' +
  '.MuiTablePagination-root, .ag-paging-panel, .k-pager, .k-pager-wrap, .dx-pages';
const LINKS = 'a, button, [role=button], [role=link]';
const PRESSED = `${LINKS}, li`;
const SIZE_BOXES = 'select, [role=listbox], [role=combobox]';
const BARE_NUMBER = /^\d{1,4}$/;
/** The label of a page number in a pager, including labels for screen readers. */
const PAGE_NUMBER = /^(?:(?:go to )?page |עמוד )?(\d{1,4})(?:, current page)?$/i;
const CURRENT =
  '[aria-current]:not([aria-current=false]), [aria-selected=true], [aria-pressed=true], [aria-disabled=true], :disabled';
const CURRENT_CLASS = /(?:^|[\s_-])(?:active|current|selected)(?:$|[\s_-])/i;
const PAGE_IN_ADDRESS = /[?&](?:page|p|offset|skip|start|pageindex|pagenumber)=/i;

/** Whether a table is a list of records. Without headings it may be a form, or only the layout around a longer list. */
function isList({ element, headers, rows }: Grid, grids: Grid[]): boolean {
  if (headers.some(Boolean)) return true;
  const fields = 'select, textarea, input:not([type=checkbox], [type=radio], [type=hidden])';
  const asking = rows.filter((row) => deepQ(fields, row).some(visible));
  if (asking.length > 0 && asking.length * 2 >= rows.length) return false;
  return !grids.some(
    (other) =>
      other.element !== element && other.rows.length > rows.length && deepContains(element, other.element),
  );
}

function nameOfPicture(element: Element): string {
  const picture = element.querySelector('img, svg');
  return ['alt', 'title', 'aria-label'].map((name) => picture?.getAttribute(name)).find(Boolean) ?? '';
}

/** The label of a control. If an arrow has no text, its `rel` is used, such as "next". */
const labelOf = (element: Element) =>
  short(
    element.getAttribute('aria-label') ||
      rendered(element) ||
      element.getAttribute('title') ||
      (element as HTMLInputElement).value ||
      nameOfPicture(element) ||
      element.getAttribute('rel'),
    40,
  );

function addressOf(element: Element): string {
  const written = element.getAttribute('href');
  return isScript(written) ? '' : resolved(written);
}

/** Whether a link's address has the same path as the page, as "?from=10" does. */
const staysHere = (element: Element) =>
  element.getAttribute('href')?.startsWith('?') ||
  URL.parse(addressOf(element))?.pathname === location.pathname;

const numberIn = (text = '') => Number(text.replace(/,/g, '')) || 0;

const TO = `[-–—~～〜]|to|${wordsOnPages('to')}`;
const OF = `out of|of|/|${wordsOnPages('of')}`;
const PLACE_IN_ALL = new RegExp(
  `(?:(\\d[\\d,]*)\\s*(?:${TO})\\s*)?(\\d[\\d,]*)\\s*(?:${OF})\\s*(\\d[\\d,]*)`,
  'i',
);
/** A number of rows, as in "60 records". Doesn't match "20条/页", which is the number of rows on each page. */
const COUNTED = new RegExp(
  `(\\d[\\d,]*)\\s*(?:records|results|items|rows|entries|${wordsOnPages('records')})`,
  'i',
);

/** The numbers in a pager's text. The last one counts pages in "Page 3 of 24", but rows in "1–20 of 480". */
function figuresOf(text: string) {
  const [, from, current, total] = PLACE_IN_ALL.exec(text) ?? [];
  const [, rows] = COUNTED.exec(text) ?? [];
  return {
    current: numberIn(current),
    total_pages: from ? 0 : numberIn(total),
    rows: from ? numberIn(total) : numberIn(rows),
  };
}

/**
 * The number of records in a text such as "60 orders", else 0. It counts only if the page's address or headings contain
 * the word, here "orders".
 */
function totalIn(text: string): number {
  const { rows } = figuresOf(text);
  if (rows) return rows;
  const [, before, word, wordBefore, inBrackets] =
    /^(?:(\d[\d,]*) (\p{L}{3,})|(?:.* )?(\p{L}{3,}) ?\((\d[\d,]*)\))$/u.exec(text) ?? [];
  const listed = (word ?? wordBefore)?.toLowerCase();
  const names = [location.pathname, document.title, ...deepQ('h1, h2, h3').map(rendered)];
  const isListed = listed && names.some((name) => name.toLowerCase().includes(listed));
  return isListed ? numberIn(before ?? inBrackets) : 0;
}

export function swGridProbe({ safety = {}, subAttr = '', stampAttr = '' }: GridProbeOptions = {}) {
  const attribute = subAttr || 'data-qve2-swid-sub';
  const matcher = (list: List) => {
    const patterns = (safety[list] ?? []).map((source) => new RegExp(source, 'i'));
    return (text: string) => patterns.some((pattern) => pattern.test(text));
  };
  const [isForward, isBackward] = [matcher('PAGING_FORWARD'), matcher('PAGING_BACKWARD')];
  const [hasPagingWord, hasSizeWord] = [matcher('PAGING_LABELS'), matcher('PAGE_SIZE_LABELS')];
  const [isDestructive, isUnsafe] = [matcher('DESTRUCTIVE_LABELS'), matcher('UNSAFE_URL_PATTERNS')];
  const isSize = (text: string) => text !== '' && text.length <= 24 && hasSizeWord(text);
  const isPaging = (text: string) =>
    text !== '' && text.length <= 32 && !isDestructive(text) && !isSize(text) && hasPagingWord(text);

  for (const old of deepQ(`[${attribute}]`)) old.removeAttribute(attribute);
  let stamped = 0;
  function stamp(element: Element): string {
    element.setAttribute(attribute, String(stamped));
    return String(stamped++);
  }

  const turnersIn = (place: Element) =>
    deepQ(PRESSED, place).filter((one) => visible(one) && isPaging(labelOf(one)));

  const pageOf = (element: Element) => Number(PAGE_NUMBER.exec(labelOf(element))?.[1]);
  const numberRows = new Map<Element, Element[]>();

  /**
   * The row of page numbers, such as "1 2 3 … 6", around the element. Empty for another kind of number: a page size as
   * in "10 25 50", a day of a calendar, or a control in a row of the list.
   */
  function pagesBeside(element: Element): Element[] {
    const place = upwards(element, 5)
      .slice(1)
      .find((one) => childrenOf(one).length > 1);
    if (!place) return [];
    if (!numberRows.has(place)) numberRows.set(place, isPageRow(place) ? pagesOf(place) : []);
    return numberRows.get(place)!;
  }

  const pagesOf = (place: Element) => childrenOf(place).filter((one) => visible(one) && pageOf(one));

  function isPageRow(place: Element): boolean {
    const pages = pagesOf(place);
    const numbers = pages.map(pageOf);
    const [first] = pages;
    // some pagers leave out the number of the open page, so the row may begin with 2
    if (!first || numbers[0]! > 2 || numbers.length < 2) return false;
    const { top, bottom } = first.getBoundingClientRect();
    const isInLine = pages.every((one) => {
      const own = one.getBoundingClientRect();
      return own.top < bottom && own.bottom > top;
    });
    const steps = numbers.slice(1).map((number, at) => number - numbers[at]!);
    const row = deepClosest(place, 'tr, [role=row]');
    const isOnlyPages = row !== place || childrenOf(place).every((one) => !/\p{L}/u.test(labelOf(one)));
    const isOfRecord = row !== null && row !== place && childrenOf(row).length > 1;
    return isInLine && isOnlyPages && !isOfRecord && steps.every((step) => step > 0) && steps.includes(1);
  }

  /** The number of the open page in a row of page numbers; 0 if it isn't marked. */
  function markedPage(pages: Element[]): number {
    const isMarked = (one: Element) =>
      one.matches(CURRENT) || CURRENT_CLASS.test(one.getAttribute('class') ?? '');
    const marked = pages.filter((one) => [one, ...deepQ('*', one)].some(isMarked));
    const plain = pages.filter((one) => !one.matches(LINKS) && !deepQ(LINKS, one).length);
    const [shown, ...others] = marked.length ? marked : plain;
    if (shown && !others.length) return pageOf(shown);
    return pages[0] && pageOf(pages[0]) === 2 ? 1 : 0;
  }

  /**
   * The element with the controls that turn this list's pages. Some elements with a pager's class name only show the
   * number of rows.
   */
  function pagerOf({ element }: Grid): Element | undefined {
    const levels = upwards(element, 7);
    for (const level of levels) {
      const named = deepQ(PAGERS, level).filter(visible);
      const pager =
        named.find((one) => turnersIn(one).length) ?? named.find((one) => !deepContains(element, one));
      if (pager) return pager;
    }
    for (const level of levels) {
      const hits = turnersIn(level).filter((one) => !BARE_NUMBER.test(labelOf(one)) || saysPage(one));
      // on the first page of some lists the pager is a single link to the next page
      const isWayOn = hits.length === 1 && isForward(labelOf(hits[0]!)) && staysHere(hits[0]!);
      if (hits.length < 2 && !isWayOn) continue;
      const around = upwards(hits[0]!, 7);
      const holder = around.slice(1, 6).find((one) => hits.every((hit) => deepContains(one, hit)));
      if (holder ?? around[6]) return holder ?? around[6];
    }
    return undefined;
  }

  const isInSizeControl = (element: Element) =>
    deepClosest(element, SIZE_BOXES) !== null || upwards(element, 6).some((one) => isSize(labelOf(one)));

  /** Whether a control that is labelled with a number leads to a page. The number may also be a page size. */
  function saysPage(element: Element): boolean {
    const parent = upOf(element);
    const beside = parent ? childrenOf(parent).filter((one) => one !== element) : [];
    const siblings = beside.map(labelOf);
    return (
      /page/i.test(element.getAttribute('aria-label') ?? '') ||
      PAGE_IN_ADDRESS.test(element.getAttribute('href') ?? '') ||
      siblings.some((label) => isPaging(label) && !BARE_NUMBER.test(label)) ||
      pagesBeside(element).length > 0
    );
  }

  function candidatesOf(pager: Element): PagerCandidate[] {
    const turners = turnersIn(pager);
    /** Other lists' pagers that are inside this pager, which may be an element around several lists. */
    const inner = pagers.flatMap(({ pager: one }) =>
      one && one !== pager && deepContains(pager, one) ? one : [],
    );
    /**
     * Whether a control is disabled or contains a disabled link. With such a link, the control itself looks enabled.
     */
    const isOff = (element: Element) => turners.some((one) => deepContains(element, one) && inactive(one));
    const turning = turners.filter(
      (element) =>
        !isOff(element) &&
        !inner.some((one) => deepContains(one, element)) &&
        element.getBoundingClientRect().width <= 160 &&
        !isInSizeControl(element) &&
        (!BARE_NUMBER.test(labelOf(element)) || saysPage(element)) &&
        !isUnsafe(addressOf(element)),
    );
    // only the innermost controls are clicked: the middle of a list item may miss the link in it, which may be narrow
    const innermost = turning.filter(
      (one) => !turning.some((other) => other !== one && deepContains(one, other)),
    );
    return innermost.map((element) => {
      const label = labelOf(element);
      const dir = isForward(label)
        ? 'next'
        : isBackward(label)
          ? 'prev'
          : PAGE_NUMBER.test(label)
            ? 'page'
            : /first|last|ראשון|אחרון/i.test(label)
              ? 'edge'
              : 'other';
      const href = addressOf(element);
      const swids = turning
        .filter((one) => deepContains(one, element) && stampAttr && one.hasAttribute(stampAttr))
        .map((one) => Number(one.getAttribute(stampAttr)));
      return { sub: stamp(element), label, dir, href, tag: element.tagName.toLowerCase(), swids };
    });
  }

  /** The number of rows on each page, as the pager shows it. The crawler records it but never changes it. */
  function pageSizeOf(pager: Element) {
    const label = deepQ('*', pager).find((one) => isSize(labelOf(one)));
    const box = deepQ(SIZE_BOXES, pager)[0] ?? label;
    if (!box) return null;
    const options = deepQ('option, [role=option]', box).map((one) => norm(one.textContent).slice(0, 20));
    return {
      label: labelOf(label ?? box),
      selector_tag: box.tagName.toLowerCase(),
      options: options.slice(0, 12),
      operated: false,
    };
  }

  function describePager(grid: Grid, pager: Element | undefined, declared: number) {
    const saysMore = () => (isList(grid, grids) ? totalBeside(grid, pager) : 0);
    if (!pager)
      return {
        ...{ found: false, candidates: [], total_reported: declared || saysMore() },
        ...{ total_pages: 0, current: 0 },
      };
    const text = short(rendered(pager), 200);
    const { rows, current, total_pages } = figuresOf(text);
    const candidates = candidatesOf(pager);
    const numbered = turnersIn(pager)
      .map(pagesBeside)
      .find(({ length }) => length);
    // if the pager has page numbers, a range such as "1–10 of 60" doesn't tell the open page
    const shown = numbered && !total_pages ? 0 : current;
    return {
      ...{ found: true, text, candidates, total_reported: declared || rows || saysMore(), total_pages },
      current: (numbered && markedPage(numbered)) || shown,
    };
  }

  /** The total number of rows, if shown outside the pager, as in "1–10 of 60" or "60 orders"; else 0. */
  function totalBeside({ element, rows }: Grid, pager: Element | undefined): number {
    for (const level of upwards(element, 5).slice(1)) {
      if (
        level === document.body ||
        grids.some((one) => one.element !== element && deepContains(level, one.element))
      )
        break;
      const isSmall = ({ textContent }: Element) =>
        textContent !== null && textContent.length < 80 && /\d/.test(textContent);
      const texts = deepQ('*', level)
        .filter((one) => isSmall(one) && !deepContains(element, one) && !(pager && deepContains(pager, one)))
        .map((one) => (visible(one) ? norm(rendered(one)) : ''));
      const total = Math.max(0, ...texts.map((text) => totalIn(text)));
      if (total > rows.length) return total;
    }
    return 0;
  }

  /** The distance between a list and a pager: the levels up to the element with both, then the gap in pixels. */
  function distanceTo(pager: Element, { element }: Grid): [levels: number, gap: number] {
    const levels = upwards(element, 9).findIndex((one) => deepContains(one, pager));
    const [own, other] = [element.getBoundingClientRect(), pager.getBoundingClientRect()];
    return [levels < 0 ? 9 : levels, Math.round(Math.max(other.top - own.bottom, own.top - other.bottom, 0))];
  }

  /**
   * Finds the pager of each list. A pager belongs to the nearest list. If several are equally near, it is marked as
   * shared.
   */
  function withOwnPagers(grids: Grid[]) {
    const found = grids.map((grid) => {
      const pager = isList(grid, grids) ? pagerOf(grid) : undefined;
      // a table whose rows all contain the pager only arranges the page, and one without rows may be the headings of
      // the next list: neither has a pager of its own
      return pager && grid.rows.some((row) => !deepContains(row, pager)) ? pager : undefined;
    });
    return found.map((pager, at) => {
      if (!pager) return { pager, isShared: false };
      const own = distanceTo(pager, grids[at]!);
      const others = grids.filter((_, place) => place !== at && found[place] === pager);
      const differences = others.map((other) => {
        const [levels, gap] = distanceTo(pager, other);
        return levels - own[0] || gap - own[1];
      });
      const isNearest = differences.every((one) => one >= 0);
      return { pager: isNearest ? pager : undefined, isShared: isNearest && differences.includes(0) };
    });
  }

  const { grids } = discoverGrids();
  const pagers = withOwnPagers(grids);
  const entries = grids.map((grid, meta_index) => {
    const { element, kind, headers } = grid;
    const { pager, isShared } = pagers[meta_index]!;
    const { left, top, width, height } = element.getBoundingClientRect();
    const declared = [element, pager].flatMap((one) => [
      one?.getAttribute(one === element ? 'aria-rowcount' : 'data-total'),
      one?.getAttribute(one === element ? 'data-total' : 'aria-rowcount'),
    ]);
    const total = declared.find(Boolean) ?? '';
    const [down, across] = [scrollerOf(grid), horizontalScrollerOf(grid)];
    return {
      ...{ meta_index, kind, headers },
      rows_in_dom: grid.rows.length,
      rect: [left, top, width, height].map(Math.round),
      scroll: down
        ? { sub: stamp(down), top: down.scrollTop, height: down.scrollHeight, client: down.clientHeight }
        : null,
      horizontal: across
        ? {
            left: across.scrollLeft,
            width: across.scrollWidth,
            client: across.clientWidth,
            direction: getComputedStyle(across).direction,
          }
        : null,
      pager: isShared ? null : describePager(grid, pager, /^\d+$/.test(total) ? Number(total) : 0),
      page_size: pager && !isShared ? pageSizeOf(pager) : null,
      stopped_because: isShared ? 'shared-pager' : '',
    };
  });
  const { roots, truncated } = deepWalk();
  return { grids: entries, stamped, roots, truncated };
}
