import { expect, test, vi } from 'vitest';
import { problem } from '../errors.ts';
import type { Shell } from '../shell.ts';
import { savingOf } from './saving.ts';
import { blankSpec, newEditor } from './state.ts';

test.each([
  ['without further edits', 'Bread', '', { asked: 0, opened: 1, savedAs: 'c1' }],
  ['with edits that go on as a new draft', 'Rye', 'draft', { asked: 1, opened: 0, savedAs: undefined }],
  ['with edits that may go', 'Rye', 'sent', { asked: 1, opened: 1, savedAs: 'c1' }],
  ['with edits, and undecided', 'Rye', null, { asked: 1, opened: 0, savedAs: 'c1' }],
])('a contract that was already sent isn’t saved over: %s', async (_, title, answer, expected) => {
  const spec = { ...blankSpec('en'), title: 'Bread', documents: ['f1'] };
  const editor = { ...newEditor('w1', 'edit', spec), saved: { id: 'c1', revision: 1 }, edits: 1 };
  // an edit that was undone doesn't count as a change, and neither does an empty list in place of a missing one
  Object.assign(editor.spec, { title, annotations: [] });
  const key = editor.key;
  const dialog = vi.fn(async () => answer);
  const shell = {
    ctx: { alive: true, dialog },
    state: { editor },
    api: {
      updateDraft: () => Promise.reject(problem('draft_changed_reload')),
    },
    wasSent: async () => true,
    openDetail: vi.fn(),
    endEditor: vi.fn(),
    storeEditor() {},
    fail: vi.fn(),
    send: vi.fn(),
  };
  await savingOf(shell as unknown as Shell, editor, () => {}).send(30, 3);
  expect({
    asked: dialog.mock.calls.length,
    opened: shell.openDetail.mock.calls.length,
    savedAs: editor.saved?.id,
  }).toEqual(expected);
  expect(editor.key === key).toBe(!!editor.saved); // a new draft gets a new request key
  expect(shell.send).not.toHaveBeenCalled();
  expect(shell.fail).not.toHaveBeenCalled();
});
