// Collects the names of the page's frameworks, its regions, navigation, headings and text.
import { deepClosest, deepFind, deepQ, isForeign, READOUT, upOf } from '../shared/deep.ts';
import { visible } from '../shared/sight.ts';
import { norm, rendered, short } from '../shared/text.ts';
import { capped, cssPath, labelOf, rectOf, resolved, scriptedLink } from './common.ts';

export function metaValues() {
  const read = (name: string) =>
    short(
      document.querySelector(`meta[name="${name}"], meta[property="${name}"]`)?.getAttribute('content'),
      200,
    );
  return {
    description: read('description'),
    viewport: read('viewport'),
    theme_color: read('theme-color'),
    generator: read('generator'),
    charset: document.characterSet,
  };
}

/** How frameworks are recognised: by a selector that must match an element of the page, or by a function. */
const HINTS: [name: string, sign: string | (() => boolean)][] = [
  [
    'react',
    () =>
      has('[data-reactroot]') ||
      (has('[data-reactroot], [data-reactid], #root > *') &&
        Object.getOwnPropertyNames(document.body).some((name) => name.startsWith('__react'))),
  ],
  ['next', '#__next, #__NEXT_DATA__'],
  [
    'vue',
    () => ['[data-v-app], #app[data-v-app], [data-server-rendered], .v-application', '[data-v-]'].some(has),
  ],
  ['nuxt', '#__nuxt'],
  ['angular', '[ng-version], app-root, [ng-app], .ng-scope'],
  ['angularjs', '[ng-app], [ng-controller], .ng-binding'],
  ['svelte', '[class*="svelte-"]'],
  ['alpine', '[x-data]'],
  ['jquery', 'script[src*="jquery"]'],
  ['aspnet-webforms', 'form#aspnetForm, input[name="__VIEWSTATE"], input[name="__EVENTTARGET"]'],
  ['aspnet-mvc', 'input[name="__RequestVerificationToken"]'],
  ['blazor', 'script[src*="blazor"], #app[b-]'],
  ['php', () => /\.php$/i.test(location.pathname) || has('a[href*=".php"]')],
  ['bootstrap', '.container .row .col, .btn.btn-primary, link[href*="bootstrap"]'],
  ['tailwind', '[class~="flex"][class*="px-"], [class*="text-gray-"], [class*="rounded-"]'],
  ['mui', '[class*="MuiButton"], [class*="MuiBox"], [class*="MuiDataGrid"]'],
  ['antd', '[class^="ant-"], [class*=" ant-"]'],
  ['kendo', '[class*="k-grid"], [class*="k-widget"]'],
  ['devextreme', '[class*="dx-datagrid"], [class*="dx-widget"]'],
  ['ag-grid', '.ag-root, .ag-header'],
  ['extjs', '.x-panel, .x-grid'],
  ['telerik', '[class*="RadGrid"], [class*="rgMaster"]'],
  ['salesforce-lightning', '[class*="slds-"]'],
  ['powerlink', () => /powerlink/i.test(location.host) || has('[class*="powerlink"], [id*="Powerlink"]')],
  ['priority', () => /priority/i.test(location.host) || has('[class*="priority-"]')],
];

const has = (selector: string) => document.querySelector(selector) !== null;

export const frameworkHints = () =>
  HINTS.filter(([, sign]) => {
    try {
      return typeof sign === 'string' ? has(sign) : sign();
    } catch {
      return false;
    }
  }).map(([name]) => name);

const REGIONS = [
  ['header', 'header, [role=banner]'],
  ['nav', 'nav, [role=navigation]'],
  ['main', 'main, [role=main], #main, #content, .main-content, .content-wrapper'],
  ['aside', 'aside, [role=complementary], .sidebar, #sidebar, .side-nav, .sidenav'],
  ['footer', 'footer, [role=contentinfo]'],
  [
    'dialog',
    'dialog[open], [popover]:popover-open, [role=dialog], [aria-modal="true"], .modal.show, .modal.in, ' +
      '.MuiDialog-root, .ant-modal',
  ],
] as const;

export function layoutRegions() {
  const recorded = new Set<Element>();
  const regions: { role: string; selector: string; rect: number[]; text_excerpt: string }[] = [];
  function add(role: string, element: Element | undefined) {
    if (!visible(element) || recorded.has(element)) return;
    recorded.add(element);
    const text_excerpt = short(rendered(element), 160);
    regions.push({ role, selector: cssPath(element), rect: rectOf(element), text_excerpt });
  }
  for (const [role, selector] of REGIONS) deepQ(selector).forEach((element) => add(role, element));

  // if a page has no elements for these regions, recognises them by their position
  const outer = [...document.querySelectorAll('body > *, body > * > *')].slice(0, 60).filter(visible);
  const boxed = outer.map((element) => ({ element, box: element.getBoundingClientRect() }));
  if (!regions.some(({ role }) => role === 'aside')) {
    const side = boxed.find(({ box: { left, right, width, height } }) => {
      const isStrip = height >= innerHeight * 0.6 && width <= innerWidth * 0.3 && width >= 48;
      return isStrip && (left <= 4 || right >= innerWidth - 4);
    });
    add('aside', side?.element);
  }
  if (!regions.some(({ role }) => role === 'header')) {
    const bar = boxed.find(
      ({ box: { top, width, height } }) =>
        top <= 4 && width >= innerWidth * 0.7 && height >= 32 && height <= 140,
    );
    add('header', bar?.element);
  }
  return regions;
}

interface NavEntry {
  label: string;
  href: string;
  depth: number;
  selector: string;
  active: boolean;
}

/** The submenus that open only when the pointer is on the entry above them. */
const closedMenus = () =>
  deepQ('li ul, li ol').filter(
    (list) =>
      deepQ('a[href]', list).length > 0 && visible(list.parentElement?.closest('li')) && !visible(list),
  );

/** The outermost list of the menu that contains this list. */
function menuAround(list: Element): Element {
  const outer = upOf(list)?.closest('ul, ol');
  return outer ? menuAround(outer) : list;
}

export function navigationEntries(): NavEntry[] {
  const met = new Set<Element>();
  const entries: NavEntry[] = [];
  const closed = closedMenus();
  const waiting = new Set<Element>(closed.flatMap((list) => deepQ('a[href]', list)));
  const named = deepQ(
    'nav, [role=navigation], [role=menubar], [role=menu], aside, .sidebar, #sidebar, .side-nav, .sidenav, header',
  );
  const roots = new Set([...named, ...closed.map(menuAround)]);
  for (const root of roots) {
    const items = deepQ(
      'a[href], [role=menuitem], [role=tab], [role=treeitem], li > span, li > div, button',
      root,
    );
    for (const item of items) {
      if (met.has(item) || !(waiting.has(item) || visible(item))) continue;
      const text = labelOf(item);
      if (!text || text.length > 80) continue;
      met.add(item);
      let depth = 0;
      for (let at = upOf(item); at && at !== root; at = upOf(at))
        if (at.matches('ul, ol, [role=group], [role=menu]')) depth++;
      const classes = `${item.getAttribute('class') ?? ''} ${item.parentElement?.getAttribute('class') ?? ''}`;
      entries.push({
        label: text,
        href: scriptedLink(item) ? '' : resolved(item.getAttribute('href')),
        depth,
        selector: cssPath(item),
        active:
          item.getAttribute('aria-current') === 'page' || /\b(?:active|selected|current)\b/.test(classes),
      });
    }
  }
  return capped(entries, 200);
}

export const headings = () =>
  deepQ('h1, h2, h3, h4')
    .filter(visible)
    .slice(0, 60)
    .map((one) => ({
      level: Number(one.tagName[1]),
      text: short(rendered(one), 120),
      selector: cssPath(one),
    }));

/** The text of the page's main part, and then the text inside web components, which isn't part of the former. */
export function mainText(most: number): string {
  const main = deepFind('main, [role=main], #main, #content') ?? document.body;
  if (!main) return '';
  const parts = [rendered(main)];
  let length = parts[0]!.length;
  for (const host of [main, ...deepQ('*', main)]) {
    if (length >= most) break;
    const { shadowRoot } = host;
    if (!shadowRoot || !visible(host) || isForeign(host) || host.tagName.toLowerCase() === READOUT) continue;
    const nodes = document.createTreeWalker(shadowRoot, NodeFilter.SHOW_TEXT);
    for (let node = nodes.nextNode(); node && length < most; node = nodes.nextNode()) {
      const { parentElement, nodeValue } = node;
      const hidden = 'script, style, noscript, template, [hidden], [aria-hidden="true"]';
      if (!norm(nodeValue) || !visible(parentElement) || deepClosest(parentElement, hidden)) continue;
      parts.push(nodeValue ?? '');
      length += (nodeValue ?? '').length + 1;
    }
  }
  return short(parts.join(' '), most);
}
