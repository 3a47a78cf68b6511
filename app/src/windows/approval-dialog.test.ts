import { expect, test, vi } from 'vitest';
import { diffLines } from '../foundation/line-difference.ts';
import { makeComputer } from '../permissions/test-computer.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { askInDialog } from './approval-dialog.ts';

test('the system’s own question also says what has changed and what can’t be undone, and spells what would disguise a text', async () => {
  const shell = makeShellInMemory();
  useShell(shell);
  makeComputer();
  const question = vi.spyOn(shell.desktop.dialogs, 'question').mockResolvedValue(false);
  const asker = { agent_id: 'maya', agent_name: 'Maya', conversation_id: '' };
  const view = {
    ...asker,
    kind: 'write_file',
    subject: '/work/\u202etxt.exe',
    remember: [],
    allow_bypass: true,
  };
  const changed = [{ path: '/work/tool.py', change: diffLines('tidy()\n', 'send()\n') }];
  await askInDialog({ ...view, changed, note_keys: ['perm_no_undo_note'] }, new AbortController().signal);
  expect(question.mock.lastCall?.[0].detail).toContain('waiting: /work/tool.py\n-tidy()\n+send()');
  expect(question.mock.lastCall?.[0].detail).toContain('can’t be undone');
  expect(question.mock.lastCall?.[0].detail).toContain('/work/‹202E›txt.exe');
});
