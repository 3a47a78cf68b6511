// Collects parts that unfold, trees, progress bars, values with labels, and lists of similar elements.
import { deepClosest, deepContains, deepQ, upOf } from '../shared/deep.ts';
import { childrenOf } from '../shared/plain.ts';
import { visible } from '../shared/sight.ts';
import { norm, rendered, short } from '../shared/text.ts';
import { capped, cssPath, cuts, inactive, labelOf, rectOf, referenced } from './common.ts';
import { holdsField } from './field-label.ts';
import { numberIn } from './forms.ts';
import { seenTables } from './tables.ts';

export const disclosures = () =>
  capped(deepQ('details').filter(visible), 120).map((one) => ({
    selector: cssPath(one),
    open: (one as HTMLDetailsElement).open,
    label: labelOf([...one.children].find(({ tagName }) => tagName === 'SUMMARY')),
    group: short(one.getAttribute('name'), 80),
  }));

const MOST_ITEMS = 300;

export const trees = () => capped(deepQ('[role=tree]').filter(visible), 30).map(treeOf);

function treeOf(tree: HTMLElement) {
  const all = deepQ('[role=treeitem]', tree).filter((item) => deepClosest(item, '[role=tree]') === tree);
  let truncated = all.length > MOST_ITEMS;
  const nodes = [...all];
  const owners = new Map<Element, Element>();
  const above = (item: Element) =>
    owners.get(item) ?? deepClosest(upOf(item), '[role=treeitem]') ?? undefined;
  const wouldCircle = (item: Element, owned: Element) => {
    let at: Element | undefined = item;
    for (let steps = 0; at && steps < MOST_ITEMS; steps++, at = above(at)) if (at === owned) return true;
    return false;
  };
  for (let at = 0; at < nodes.length && at < MOST_ITEMS; at++) {
    const node = nodes[at]!;
    for (const owned of referenced(node, 'aria-owns') as HTMLElement[]) {
      const isFree = owned !== node && owned.matches('[role=treeitem]') && !owners.has(owned);
      if (!isFree || deepContains(owned, node) || wouldCircle(node, owned)) continue;
      owners.set(owned, node);
      if (nodes.includes(owned)) continue;
      if (nodes.length < MOST_ITEMS) nodes.push(owned);
      else truncated = true;
    }
  }
  if (truncated) cuts.any = true;
  const flag = (value: string | null) => (value === null ? undefined : value === 'true');
  return {
    selector: cssPath(tree),
    label: labelOf(tree),
    truncated,
    items: nodes
      .filter(visible)
      .slice(0, MOST_ITEMS)
      .map((item) => ({
        selector: cssPath(item),
        label: short(ownLabel(item), 120),
        parent: cssPath(above(item)),
        level: numberIn(item.getAttribute('aria-level')) || undefined,
        expanded: flag(item.getAttribute('aria-expanded')),
        selected: item.getAttribute('aria-selected') === 'true',
        checked: item.getAttribute('aria-checked') ?? '',
        disabled: inactive(item),
      })),
  };
}

/** The label of a tree's item, without the texts of the items below it. */
function ownLabel(item: HTMLElement): string {
  const named =
    item.getAttribute('aria-label') || referenced(item, 'aria-labelledby').map(rendered).join(' ');
  if (named) return named;
  const texts: string[] = [];
  const nodes = document.createTreeWalker(item, NodeFilter.SHOW_TEXT);
  for (let node = nodes.nextNode(); node; node = nodes.nextNode())
    if (deepClosest(node.parentElement, '[role=treeitem]') === item) texts.push(node.nodeValue ?? '');
  return texts.join(' ');
}

export const indicators = () =>
  capped(deepQ('progress, meter, [role=progressbar], [role=meter]').filter(visible), 120).map((one) => {
    const native = one instanceof HTMLProgressElement || one instanceof HTMLMeterElement ? one : undefined;
    const meter = one instanceof HTMLMeterElement ? one : undefined;
    const said = (name: string, otherwise?: number) =>
      numberIn(one.getAttribute(`aria-value${name}`), otherwise);
    const isOpenEnded = one instanceof HTMLProgressElement && !one.hasAttribute('value');
    return {
      selector: cssPath(one),
      kind: meter || one.getAttribute('role') === 'meter' ? 'meter' : 'progress',
      label: labelOf(one),
      min: native ? (meter?.min ?? 0) : said('min', 0),
      max: native ? native.max : said('max', 100),
      value: native ? (isOpenEnded ? undefined : native.value) : said('now'),
      text: short(one.getAttribute('aria-valuetext'), 120),
      low: meter?.low,
      high: meter?.high,
      optimum: meter?.optimum,
    };
  });

export function labelledValues() {
  const pairs: { label: string; value: string; selector: string }[] = [];
  function push(label: string, value: string, element: Element) {
    const [name, text] = [norm(label).replace(/\s*[:：]$/, ''), norm(value)];
    if (!name || name.length > 60 || !text || text.length > 300 || pairs.length >= 200) return;
    pairs.push({ label: name, value: text.slice(0, 200), selector: cssPath(element) });
  }
  for (const term of deepQ('dl')
    .filter(visible)
    .flatMap((list) => deepQ('dt', list))) {
    const next = term.nextElementSibling;
    if (next?.tagName === 'DD') push(rendered(term), rendered(next), term);
  }
  for (const table of deepQ('table').filter(visible)) {
    const rows = deepQ('tr', table);
    const isPairs = rows.length >= 2 && rows.every(({ childElementCount }) => childElementCount === 2);
    if (!isPairs || deepQ('thead', table).length) continue;
    for (const row of rows) push(rendered(row.children[0]), rendered(row.children[1]), row);
  }
  for (const name of deepQ('[class*="label" i], label, th, strong, b').filter(visible)) {
    const text = norm(rendered(name));
    if (text.length > 60 || !/[:：]$/.test(text)) continue;
    const value = name.nextElementSibling ?? name.parentElement?.nextElementSibling;
    if (value && !holdsField(value)) push(text, rendered(value), name);
  }
  const rows = '[class*="field" i], [class*="property" i], [class*="detail-row" i], [class*="info-row" i]';
  for (const row of deepQ(rows).filter(visible)) {
    const [name, value, ...others] = childrenOf(row);
    if (name && value && !others.length && !holdsField(value)) push(rendered(name), rendered(value), row);
  }
  return pairs;
}

export function collections(all: HTMLElement[]) {
  const found: HTMLElement[] = [];
  const entries: object[] = [];
  for (const place of all) {
    if (entries.length === 15) break;
    if (place.childElementCount < 4 || seenTables.has(place)) continue;
    if (deepClosest(place, 'table, [role=grid], nav, [role=navigation], select') || !visible(place)) continue;
    if (found.some((one) => deepContains(one, place))) continue;
    const entry = repeatedIn(place);
    if (!entry) continue;
    found.push(place);
    entries.push(entry);
  }
  return entries;
}

function signatureOf({ tagName, classList }: Element): string {
  const stable = [...classList].filter((name) => !/\d{3}/.test(name)).sort();
  return `${tagName}.${stable.slice(0, 4).join('.')}`;
}

function repeatedIn(place: HTMLElement) {
  const children = childrenOf(place).filter(visible);
  if (children.length < 4) return undefined;
  const counts = new Map<string, number>();
  for (const child of children) counts.set(signatureOf(child), (counts.get(signatureOf(child)) ?? 0) + 1);
  const [signature = '', count = 0] = [...counts].sort(([, one], [, other]) => other - one)[0] ?? [];
  const sample = children.find((child) => signatureOf(child) === signature);
  if (count < 4 || count < children.length * 0.7 || !sample) return undefined;
  if (sample.getBoundingClientRect().height < 24 || rendered(sample).trim().length < 3) return undefined;
  const { display, flexDirection } = getComputedStyle(place);
  const labels = deepQ('a, button, [role=button]', sample).map(labelOf);
  return {
    selector: cssPath(place),
    count: children.length,
    item_signature: signature,
    rect: rectOf(place),
    layout: display.includes('grid')
      ? 'grid'
      : !display.includes('flex')
        ? 'block'
        : flexDirection.startsWith('row')
          ? 'row'
          : 'column',
    sample_text: children.slice(0, 4).map((child) => short(rendered(child), 140)),
    sample_html: short(sample.outerHTML, 3000),
    fields: deepQ('*', sample)
      .filter((one) => !one.childElementCount && norm(rendered(one)))
      .slice(0, 12)
      .map((one) => ({
        tag: one.tagName.toLowerCase(),
        cls: [...one.classList].slice(0, 2).join('.'),
        text: short(rendered(one), 60),
      })),
    actions: [...new Set(labels.filter((label) => label && label.length <= 30))].slice(0, 8),
  };
}

export function breadcrumbs(): string[] {
  const [trail] = deepQ(
    '[aria-label*="breadcrumb" i], .breadcrumb, .breadcrumbs, nav ol, [class*="breadcrumb" i]',
  );
  if (!visible(trail)) return [];
  const texts = deepQ('li, a, span', trail).map((one) => short(rendered(one), 40));
  return [...new Set(texts.filter(Boolean))].slice(0, 8);
}

export function storageKeys() {
  const read = (open: () => Storage) => {
    try {
      return Object.keys(open()).slice(0, 60);
    } catch {
      return [];
    }
  };
  return { local: read(() => localStorage), session: read(() => sessionStorage) };
}
