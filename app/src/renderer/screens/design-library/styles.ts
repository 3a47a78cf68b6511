// The styles of the library: those shipped with the app, updated with the platform's list. That list may hold Hebrew
// names, prompts instead of descriptions, palettes as text, and other unexpected values.
import { asRecord, asText } from '../host/index.ts';
import { searchable } from '../../words/searchable.ts';

/** A style. The app builder gets the whole style, including fields that this screen doesn't know. */
export interface DesignStyle {
  id: string;
  name: string;
  emoji: string;
  /** The key of the style's category. */
  category: string;
  description: string;
  palette: Record<string, unknown>;
  [other: string]: unknown;
}

type Entry = Record<string, unknown>;

/** The styles in the order of `shipped`, followed by styles that only the platform has. */
export function mergedStyles(shipped: readonly Entry[], live: unknown[] = []): DesignStyle[] {
  const byId = new Map(shipped.map((entry) => [asText(entry.id), { entry, shippedEntry: entry }]));
  for (const update of live.map(asRecord)) {
    const id = asText(update.id);
    if (!id) continue;
    const shippedEntry = byId.get(id)?.shippedEntry ?? {};
    byId.set(id, { entry: { ...byId.get(id)?.entry, ...update }, shippedEntry });
  }
  return [...byId.values()].map(({ entry, shippedEntry }) => normalized(entry, shippedEntry));
}

/** Where a field of `entry` can't be shown, that of `shippedEntry` is used: the same style as shipped with the app. */
function normalized(entry: Entry, shippedEntry: Entry): DesignStyle {
  const text = [
    ...[entry.id, entry.name, shippedEntry.name, entry.description, entry.category, entry.category_id],
    shippedEntry.category_id,
  ]
    .map(asText)
    .filter(Boolean)
    .join(' ')
    .toLowerCase();
  return {
    ...entry,
    id: asText(entry.id),
    name: nameOf(entry, shippedEntry),
    category:
      [entry.category_id, entry.category, shippedEntry.category_id, shippedEntry.category]
        .map(asText)
        .find(Boolean) ?? 'system',
    description: descriptionOf(asText(entry.description), asText(shippedEntry.description)),
    palette:
      [entry.defaultPalette, entry.default_palette, shippedEntry.defaultPalette]
        .map(asPalette)
        .find(Boolean) ?? fallbackPalette(text),
    emoji: asText(entry.emoji) || asText(shippedEntry.emoji) || emojiFor(text),
  };
}

/** The style's name, always in English: a Hebrew name is replaced. */
function nameOf(entry: Entry, shippedEntry: Entry) {
  const given = asText(entry.name) || asText(shippedEntry.name);
  if (given && !/[\u0590-\u05ff]/.test(given)) return given;
  const shipped = asText(shippedEntry.name);
  return shipped && !/[\u0590-\u05ff]/.test(shipped) ? shipped : titleFrom(asText(entry.id));
}

const titleFrom = (id: string) =>
  (id || 'Design Style')
    .replace(/^(lp|ws|wa|sys|gm|sp|ex|3d)_/, '')
    .replaceAll('_', ' ')
    .replace(/(^|\s)\S/g, (letter) => letter.toUpperCase());

const isPrompt = (text: string) => /\b(DESIGN STYLE|PURPOSE|VISUAL LANGUAGE)\s*:/i.test(text);

function descriptionOf(given: string, shipped: string) {
  const plain = [given, shipped].find((text) => text && !isPrompt(text));
  return plain ?? (cleanedPrompt(given) || cleanedPrompt(shipped) || given || shipped);
}

/** Turns a style's prompt into a description: the purpose that the prompt names, else the prompt's text. */
export function cleanedPrompt(prompt: string): string {
  const [, purpose] = /\bPURPOSE\s*:(.*?)(?=\n\s*[-*]\s*[A-Z ]+:|$)/is.exec(prompt) ?? [];
  const rest = prompt.replace(/\bDESIGN STYLE\s*:.*$/im, '');
  const body = purpose ?? (rest.trim() ? rest : prompt.replace(/\bDESIGN STYLE\s*:/i, ''));
  return body
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^[^.!?]{1,96} [—-] /, '')
    .replace(/^DESIGN STYLE\s*:/i, '')
    .replace(/^[-:\s]+/, '')
    .trim();
}

function asPalette(value: unknown): Record<string, unknown> | undefined {
  let palette = value;
  try {
    if (typeof value === 'string') palette = JSON.parse(value);
  } catch {
    return undefined;
  }
  return palette && typeof palette === 'object' && !Array.isArray(palette) ? asRecord(palette) : undefined;
}

const has = (text: string, words: string) => words.split(' ').some((word) => text.includes(word));

const fallbacks: [words: string, colors: [primary: string, secondary: string, bg: string, text: string]][] = [
  ['terracotta ceramic plaster atelier mediterranean', ['#B75E3D', '#D8A47F', '#F6EFE7', '#2F241E']],
  ['spatial vision glass chrome liquid', ['#7DD3FC', '#A78BFA', '#07111F', '#EAF6FF']],
  ['pentagram monument monolithic onyx brutalist stone', ['#111111', '#C8A260', '#F4F1EA', '#111111']],
  ['sales landing marketing campaign funnel', ['#7C3AED', '#06B6D4', '#090B18', '#F8FAFC']],
  ['game 3d world scene', ['#22D3EE', '#A855F7', '#020617', '#E2E8F0']],
];

function fallbackPalette(text: string) {
  const [, colors] = fallbacks.find(([words]) => has(text, words)) ?? [];
  const [primary, secondary, bg, ink] = colors ?? ['#6D5DFB', '#22D3EE', '#111326', '#F5F7FF'];
  return { primary, secondary, bg, text: ink };
}

function emojiFor(text: string) {
  if (has(text, 'landing sales marketing campaign')) return '🚀';
  if (has(text, 'crm system dashboard admin')) return '⚙️';
  return has(text, '3d game scene') ? '🧊' : '🎨';
}

const usualColors = { primary: '#8B5CF6', secondary: '#22D3EE', bg: '#070713', text: '#F8FAFC' };

/** Four valid colours: a missing or invalid colour gets a default. */
export function drawnColors(palette: DesignStyle['palette']): typeof usualColors {
  const entries = Object.entries(usualColors).map(([name, usual]) => {
    const color = asText(palette[name]);
    return [name, /^#([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(color) ? color : usual];
  });
  return Object.fromEntries(entries);
}

const ORDER = ['website', 'landing', 'system', 'webapp', 'game', '3d', 'sales'];

/** The categories that have styles, with their counts. Categories in `ORDER` come first. */
export function categoriesOf(styles: DesignStyle[]): [key: string, count: number][] {
  const counts = new Map<string, number>();
  for (const { category } of styles) counts.set(category, (counts.get(category) ?? 0) + 1);
  const others = [...counts.keys()].filter((key) => !ORDER.includes(key)).sort();
  return [...ORDER, ...others].flatMap((key) => (counts.has(key) ? [[key, counts.get(key)!]] : []));
}

/** `search` must have gone through `searchable`. */
export const matches = ({ name, id, description, category }: DesignStyle, search: string) =>
  searchable(`${name} ${id} ${description} ${category}`).includes(search);
