import { expect, test, vi } from 'vitest';
import { libraryText, readLibrary, readReview, reviewState } from './record.ts';
import { openLibrary } from './store.ts';
import { addPack, filledIn, packText, readPack, variablesOf } from './saved-requests.ts';

/** Stands in for `localStorage`, with space for `room` characters. `stored` has each stored text under its key. */
function stubStorage(room = Infinity) {
  const methods = {
    getItem: (key: string) => stored[key] ?? null,
    removeItem: (key: string) => void delete stored[key],
    setItem(key: string, text: string) {
      const others = Object.entries(stored).filter(([one]) => one !== key);
      const size = [...others, [key, text]].flat().join('').length;
      if (size > room) throw new Error('QuotaExceededError');
      stored[key] = text;
    },
  };
  const stored = Object.create(methods) as Record<string, string>;
  vi.stubGlobal('localStorage', stored);
  vi.spyOn(console, 'warn').mockReturnValue();
  return { stored, methods };
}

test('names such as “constructor” are kept, and invalid records are dropped', () => {
  const stored = JSON.parse(
    '{"briefs":{"__proto__":"a","constructor":"b"},"conversations":[1],"reviews":{"x":3}}',
  );
  const library = readLibrary(stored);
  expect([...library.briefs]).toEqual([
    ['__proto__', 'a'],
    ['constructor', 'b'],
  ]);
  expect(library.conversations.size).toBe(0);
  expect([...readLibrary(JSON.parse(libraryText(library))).briefs.keys()]).toEqual([
    '__proto__',
    'constructor',
  ]);
  expect(
    readReview({ status: 'approved', title: 'x'.repeat(200), cues: [{ id: '1', seconds: -1, text: 'a' }] }),
  ).toMatchObject({
    status: 'unreviewed',
    title: 'x'.repeat(160),
    cues: [],
  });
});

test('a write says whether it worked, and remembered answers are deleted to make room for it', () => {
  const { stored, methods } = stubStorage(300);
  methods.setItem('ns:answer', 'x'.repeat(200));
  const library = openLibrary('owner');
  const write = (text: string) => library.update(({ briefs }) => void briefs.set('a', text));
  expect(write('short')).toBe(true);
  expect(Object.keys(stored)).toEqual(['qve.workroom.library.v1:owner']);
  expect(write('long'.repeat(200))).toBe(false);
  expect(library.hasFailed).toBe(true);
  expect(openLibrary('owner').current.briefs.get('a')).toBe('short');
  expect(library.update(() => false)).toBe(false);
});

test('a damaged library is set aside, and one that can’t be read isn’t overwritten', () => {
  const { stored, methods } = stubStorage();
  methods.setItem('qve.workroom.library.v1:owner', '{');
  const library = openLibrary('owner');
  expect(library.isSetAside).toBe(true);
  expect(Object.values(stored)).toEqual(['{']);
  methods.getItem = () => {
    throw new Error('SecurityError');
  };
  expect(library.update(({ briefs }) => void briefs.set('a', 'b'))).toBe(false);
  expect(Object.values(stored)).toEqual(['{']);
});

test('a result has to be reviewed again after its next build', () => {
  const review = readReview({ status: 'reviewed', revision: 'first' });
  expect(['first', 'second', ''].map((build) => reviewState(review, build))).toEqual([
    'reviewed',
    'unreviewed',
    'reviewed',
  ]);
});

test('the places of a request are filled as typed', () => {
  const text = 'For {{ name }} and {{name}} in {{ city }}, {{ }} {{a\nb}}';
  expect(variablesOf(text)).toEqual(['name', 'city']);
  expect(filledIn(text, new Map([['name', '$& {{city}}']]))).toBe(
    'For $& {{city}} and $& {{city}} in {{ city }}, {{ }} {{a\nb}}',
  );
  expect(variablesOf(`{{${'x'.repeat(81)}}}`)).toEqual([]);
});

test('a pack of requests is imported whole or not at all', () => {
  const pack = (templates: unknown, version: unknown = 1) =>
    readPack(JSON.stringify({ format: 'zevovozo-requests', version, templates }));
  const good = { title: ' A ', text: 'b' };
  expect(pack([good])).toEqual([{ title: 'A', text: 'b' }]);
  expect([
    pack([good], '1'),
    pack([]),
    pack([good, { title: 'x'.repeat(101), text: 'b' }]),
    readPack('{'),
  ]).toEqual(Array(4).fill(undefined));

  const held = Array.from({ length: 99 }, (_, at) => ({ id: `${at}`, title: `${at}`, text: 'b' }));
  expect(addPack(held, readPack(packText(held))!)).toBe(true);
  expect(
    addPack(held, [
      { title: 'new', text: '1' },
      { title: 'new', text: '2' },
    ]),
  ).toBe(false);
  expect(held).toHaveLength(99);
  expect(
    addPack(held, [
      { title: 'new', text: '1' },
      { title: 'new', text: '1' },
    ]),
  ).toBe(true);
  expect(held).toHaveLength(100);
});
