import { expect, test } from 'vitest';
import { hasUnsavedWork } from '../../shared/unsaved-work.ts';
import type { MakingContext } from '../kits/making/index.ts';
import { asInFile, asTyped, unsavedEdits } from './unsaved-edits.ts';

test('an app knows its edited files until each is saved or discarded', () => {
  const host = {
    copyOf: (kind: string, id: string) => ({
      id: `${kind}|${id}`,
      isRecord: true,
      name: () => 'App builder',
    }),
    onLeave() {},
  };
  const open = (app = 'app') => unsavedEdits({ host } as unknown as MakingContext, app);
  const edit = { text: 'new', base: 'old' };
  for (const path of ['a.js', 'a.js', 'b.js']) open().set(path, edit);
  open().delete('a.js');
  expect([open().ids(), open('other').ids(), hasUnsavedWork()]).toEqual([['b.js'], [], true]);
  open().delete('b.js'); // open the edits again, as after a visit to another screen
  expect(hasUnsavedWork()).toBe(false);
});

test('a file keeps its own line ends', () => {
  const content = 'a\r\nb\r\n';
  expect(asInFile(asTyped(content), { content })).toBe(content);
});
