// Counts how often a page uses each colour, font, corner, shadow and distance.
import { visible } from '../shared/sight.ts';
import { short } from '../shared/text.ts';
import { cuts, rectOf, resolved, type Rect } from './common.ts';

const MOST_ELEMENTS = 3500;
const MOST_IMAGES = 40;

/** The addresses of images, each with the position of the first element that shows it. */
export type SeenImages = Map<string, Rect>;

const addressesIn = (value: string) =>
  [...value.matchAll(/url\(\s*(?:"([^"]*)"|'([^']*)'|([^)"'\s]*))\s*\)/g)].map(
    ([, double, single, bare]) => double ?? single ?? bare ?? '',
  );

export function collectLook(all: HTMLElement[]) {
  const counts = {
    colors: new Map<string, number>(),
    font_families: new Map<string, number>(),
    font_sizes: new Map<string, number>(),
    radii: new Map<string, number>(),
    shadows: new Map<string, number>(),
    spacing: new Map<string, number>(),
  };
  const count = (name: keyof typeof counts, value: string) =>
    void counts[name].set(value, (counts[name].get(value) ?? 0) + 1);
  const masks: SeenImages = new Map();
  const backgrounds: SeenImages = new Map();
  function note(images: SeenImages, value: string, element: Element) {
    for (const address of addressesIn(value)) {
      const full = resolved(address);
      if (!full || images.has(full)) continue;
      if (images.size < MOST_IMAGES) images.set(full, rectOf(element));
      if (images.size >= MOST_IMAGES) cuts.any = true;
    }
  }

  let visible_scanned = 0;
  for (const element of all) {
    if (visible_scanned >= MOST_ELEMENTS) {
      cuts.any = true;
      break;
    }
    if (!visible(element)) continue;
    visible_scanned++;
    const style = getComputedStyle(element);
    const clear = 'rgba(0, 0, 0, 0)';
    if (style.color !== clear) count('colors', style.color);
    if (![clear, 'transparent'].includes(style.backgroundColor)) count('colors', style.backgroundColor);
    if (style.borderTopWidth !== '0px' && style.borderTopColor !== clear)
      count('colors', style.borderTopColor);
    const family = (style.fontFamily.split(',')[0] ?? '').replace(/["']/g, '').trim();
    if (family) count('font_families', family);
    count('font_sizes', style.fontSize);
    const radius = style.borderRadius.split(' ')[0] ?? '0px';
    if (radius && radius !== '0px') count('radii', radius);
    if (style.boxShadow !== 'none') count('shadows', style.boxShadow.slice(0, 80));
    for (const name of ['paddingTop', 'paddingLeft', 'marginTop', 'marginBottom', 'gap'] as const)
      if (/^-?\d+px$/.test(style[name]) && style[name] !== '0px') count('spacing', style[name]);
    for (const part of [undefined, '::before', '::after'])
      note(masks, (part ? getComputedStyle(element, part) : style).maskImage, element);
    if (style.backgroundImage !== 'none') note(backgrounds, style.backgroundImage, element);
  }

  const ranked = (name: keyof typeof counts, most: number) =>
    Object.fromEntries([...counts[name]].sort(([, one], [, other]) => other - one).slice(0, most));
  const design_tokens = {
    colors: ranked('colors', 24),
    font_families: ranked('font_families', 6),
    font_sizes: ranked('font_sizes', 10),
    radii: ranked('radii', 6),
    shadows: ranked('shadows', 6),
    spacing: ranked('spacing', 12),
    css_variables: cssVariables(),
  };
  return { design_tokens, masks, backgrounds, visible_scanned };
}

/** The rules of a style sheet. Empty if the sheet comes from another site, since scripts can't read those. */
export function readableRules(sheet: CSSStyleSheet): CSSRule[] {
  try {
    return [...sheet.cssRules];
  } catch {
    return [];
  }
}

function cssVariables() {
  const variables: Record<string, string> = {};
  for (const rule of [...document.styleSheets].flatMap(readableRules)) {
    if (!(rule instanceof CSSStyleRule) || !/:root|^(?:html|body)$/.test(rule.selectorText)) continue;
    for (const name of rule.style) {
      if (!name.startsWith('--') || (!(name in variables) && Object.keys(variables).length >= 200)) continue;
      variables[name] = short(rule.style.getPropertyValue(name), 80);
    }
  }
  return variables;
}
