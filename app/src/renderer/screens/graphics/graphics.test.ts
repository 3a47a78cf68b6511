import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cloudCopy } from './cloud-copy.ts';
import { creativeDirection, withDirection } from './prompts.ts';
import { addVersion, showVersion, type Result } from './records.ts';
import { openStudio, type Studio } from './studio.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openCopy(held = '') {
  let work = 'a';
  const written: [number, string][] = [];
  const waiting: { resolve(revision: number): void; reject(failure: unknown): void }[] = [];
  const copy = cloudCopy({
    write: (revision, text) => {
      written.push([revision, text]);
      return new Promise((resolve, reject) => waiting.push({ resolve, reject }));
    },
    read: async () => ({ revision: 9, holds: (text) => text === held }),
    snapshot: () => work,
    onStatus() {},
  });
  copy.begin(1, 'empty');
  const change = (next: string) => {
    work = next;
    copy.touch();
  };
  return { copy, written, waiting, change };
}

test('changes are saved after a pause, one save at a time, and not if they were taken back', async () => {
  const { copy, written, waiting, change } = openCopy();
  for (const next of ['b', 'bc', 'bcd']) change(next);
  await vi.advanceTimersByTimeAsync(699);
  expect(written).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  change('x');
  change('y');
  await vi.advanceTimersByTimeAsync(2000);
  expect(written).toEqual([[1, 'bcd']]);
  waiting[0]!.resolve(2);
  await vi.advanceTimersByTimeAsync(0);
  expect(written[1]).toEqual([2, 'y']);
  waiting[1]!.resolve(3);
  await vi.advanceTimersByTimeAsync(0);
  expect(copy.status).toBe('saved');

  change('z');
  change('y');
  await vi.advanceTimersByTimeAsync(700);
  expect([copy.status, written.length]).toEqual(['saved', 2]);
});

test('a newer version from elsewhere is replaced only if the owner says so, and unsaved work is kept when the screen is left', async () => {
  const { copy, written, waiting, change } = openCopy();
  change('b');
  copy.leave();
  waiting[0]!.reject({ status: 409 });
  await vi.advanceTimersByTimeAsync(0);
  change('c');
  await vi.advanceTimersByTimeAsync(2000);
  expect([copy.status, written.length]).toEqual(['conflict', 1]);
  expect(await copy.unsaved()).toMatchObject({ revision: 1, saved: 'a' });
  void copy.keepMine();
  await vi.advanceTimersByTimeAsync(0);
  expect(written[1]).toEqual([9, 'c']);
});

test('our own earlier save whose answer was lost doesn’t count as a newer version from elsewhere', async () => {
  const { copy, written, waiting, change } = openCopy('b');
  change('b');
  await vi.advanceTimersByTimeAsync(700);
  waiting[0]!.reject(new Error('No answer came'));
  await vi.advanceTimersByTimeAsync(0);
  change('c');
  await vi.advanceTimersByTimeAsync(700);
  waiting[1]!.reject({ status: 409 });
  await vi.advanceTimersByTimeAsync(0);
  waiting[2]!.resolve(10);
  await vi.advanceTimersByTimeAsync(0);
  expect([copy.status, written]).toEqual([
    'saved',
    [
      [1, 'b'],
      [1, 'c'],
      [9, 'c'],
    ],
  ]);
});

test('a picture under way is shown by the next visit, and reaches the first one that can read the work', async () => {
  const kept = new Map<string, Studio>();
  const memory: Record<string, object> = {};
  const begun = (key: string, first: object) => (memory[key] ??= first);
  let isAway = false;
  const context = {
    host: {
      ...{ begun, onLeave() {}, later() {} },
      copyOf: (kind: string) => ({ id: kind, isRecord: false, name: () => kind }),
    },
    onLeave() {},
    alive: true,
    kept: (key: string) => kept.get(key),
    async get() {
      if (isAway) throw new Error('away');
      return { revision: 1, state: { blocks: [{ id: 'loaf' }] } };
    },
    put: async () => ({ revision: 2 }),
  };
  async function visit() {
    const earlier = kept.get('studio');
    const studio = openStudio(context as unknown as Studio['ctx'], () => {});
    kept.set('studio', studio);
    await studio.load(earlier);
    return studio;
  }
  const first = await visit();
  let finish = () => {};
  const making = first.images.place(() => new Promise((resolve) => (finish = resolve)), 'loaf');
  first.copy.leave();
  const next = await visit();
  expect([next.isBusy(), next.images.isUnderWay('loaf'), next.status.earlier.has('loaf')]).toEqual([
    true,
    true,
    false,
  ]);
  finish();
  await making;
  expect(next.isBusy()).toBe(false);

  isAway = true;
  await visit();
  const delivered = first.deliver('loaf', { imageUrl: '/loaf.png', imagePrompt: '', generatedAt: '' });
  await visit();
  isAway = false;
  const last = await visit();
  await delivered;
  expect(last.resultWith('loaf')?.imageUrl).toBe('/loaf.png');
});

test('the direction joins a prompt only when there is a mood', () => {
  expect(creativeDirection({ vibe: '  ' })).toBe('');
  expect(withDirection(' Bread ', { vibe: ' ' })).toBe('Bread');
  expect(withDirection('', { vibe: 'Calm ' })).toBe(
    'Creative direction (apply consistently):\nMood and tone: Calm',
  );
});

test('a picture from before versions were kept is the first version', () => {
  const image = (imageUrl: string) => ({ imageUrl, imagePrompt: '', generatedAt: '' });
  const result: Result = { id: '1', ...image('old') };
  addVersion(result, image('new'));
  expect(result).toMatchObject({ versions: [image('old'), image('new')], activeVersion: 1 });
  expect([showVersion(result, 0), result.imageUrl, showVersion(result, 5)]).toEqual([true, 'old', false]);
});
