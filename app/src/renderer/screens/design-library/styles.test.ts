import { expect, test } from 'vitest';
import catalog from './catalog.json';
import { categoriesOf, cleanedPrompt, drawnColors, matches, mergedStyles } from './styles.ts';

const shipped = [
  {
    id: 'lp_neo_brutal',
    name: 'Neo Brutal',
    category_id: 'landing',
    description: 'Thick lines.',
    defaultPalette: { bg: '#fff' },
  },
];
const [mergedName, mergedAll] = [
  (live: object) => mergedStyles(shipped, [live])[0]!.name,
  (live: object) => mergedStyles(shipped, [live]).at(-1)!,
];

test('the platform wins field by field, but names stay English and prompts become sentences', () => {
  expect(mergedName({ id: 'lp_neo_brutal', name: 'Brutal II' })).toBe('Brutal II');
  expect(mergedName({ id: 'lp_neo_brutal', name: 'ברוטליזם' })).toBe('Neo Brutal');
  expect(mergedAll({ id: 'ws_far_east', name: 'מזרח' })).toMatchObject({
    name: 'Far East',
    category: 'system',
  });
  expect(mergedAll({ id: 'lp_neo_brutal', description: 'PURPOSE: x', badge: 7 })).toMatchObject({
    description: 'Thick lines.',
    badge: 7,
    palette: { bg: '#fff' },
  });
  expect(mergedStyles(shipped, [{ name: 'No id' }, null, 'text'])).toHaveLength(1);
});

test.each([
  [{ id: 'a', default_palette: '{"bg":"#123456"}' }, { bg: '#123456' }],
  [{ id: 'a', default_palette: 'no json' }, { primary: '#6D5DFB' }],
  [{ id: 'a', defaultPalette: ['#fff'], name: 'Liquid chrome' }, { bg: '#07111F' }],
  [{ id: 'a', category: 'game' }, { bg: '#020617' }],
])('the palette of %j', (live, palette) => expect(mergedAll(live).palette).toMatchObject(palette));

test.each([
  ['DESIGN STYLE: Clay\nPURPOSE: Clay House - A warm page.\n- LAYOUT: wide', 'A warm page.'],
  ['DESIGN STYLE: Clay\nVISUAL  language of clay', 'VISUAL language of clay'],
  ['DESIGN STYLE: only a title', 'only a title'],
  ['PURPOSE : One. Two - three', 'One. Two - three'],
  ['', ''],
])('the prompt %j reads "%s"', (prompt, text) => expect(cleanedPrompt(prompt)).toBe(text));

test('a color that is none gets the usual one', () => {
  expect(drawnColors({ primary: 'tomato', secondary: '#abc', bg: '#12345678', text: '#12345' })).toEqual({
    primary: '#8B5CF6',
    secondary: '#abc',
    bg: '#12345678',
    text: '#F8FAFC',
  });
});

test('tabs follow the usual order, then the alphabet; a search reads name, id, description and category', () => {
  const styles = mergedStyles(shipped, [
    { id: 'b', category_id: 'zebra' },
    { id: 'c', category_id: 'art' },
    { id: 'd', category: 'website' },
  ]);
  expect(categoriesOf(styles).map(([key]) => key)).toEqual(['website', 'landing', 'art', 'zebra']);
  for (const search of ['neo br', 'lp_neo', 'thick', 'landing'])
    expect(matches(styles[0]!, search)).toBe(true);
});

const light = (hex: string) => {
  const [r = 0, g = 0, b = 0] = [1, 3, 5].map((at) => {
    const value = parseInt(hex.slice(at, at + 2), 16) / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
};

test("each shipped style's text can be read on its ground", () => {
  const faint = catalog.filter(({ defaultPalette: { bg, text } }) => {
    const [darker = 0, lighter = 0] = [light(bg), light(text)].sort((one, other) => one - other);
    return (lighter + 0.05) / (darker + 0.05) < 7;
  });
  expect(faint).toEqual([]);
  expect(new Set(catalog.map(({ id }) => id)).size).toBe(catalog.length);
});
