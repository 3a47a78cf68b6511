import { expect, test } from 'vitest';
import { hasUnsavedWork } from '../../shared/unsaved-work.ts';
import { asInFile, asTyped, unsavedEdits } from './unsaved-edits.ts';

test('the window knows of edited files until each is saved or discarded', () => {
  const memory = new Map<string, unknown>();
  const ctx = {
    cached: <Value>(key: string) => memory.get(key) as Value | undefined,
    keep: (key: string, value: unknown) => void memory.set(key, value),
  };
  const edits = unsavedEdits(ctx, () => 'app');
  const edit = { text: 'new', base: 'old' };
  for (const path of ['a.js', 'a.js', 'b.js']) edits.keep(path, edit);
  edits.drop('a.js');
  expect([edits.paths(), hasUnsavedWork()]).toEqual([['b.js'], true]);
  unsavedEdits(ctx, () => 'app').drop('b.js'); // after a visit to another screen
  expect(hasUnsavedWork()).toBe(false);
});

test('a file keeps its own line ends', () => {
  const content = 'a\r\nb\r\n';
  expect(asInFile(asTyped(content), { content })).toBe(content);
});
