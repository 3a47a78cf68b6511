import { expect, test } from 'vitest';
import { policyChanged } from '../foundation/event-hub.ts';
import { makeComputer } from '../permissions/test-computer.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { registerPermissionChannels } from './permissions.ts';

test('the folder the owner chooses is added, changed and removed; a cancelled or refused one tells nobody', async () => {
  const shell = makeShellInMemory();
  useShell(shell);
  registerPermissionChannels();
  const computer = makeComputer();
  let changes = 0;
  policyChanged.listen(() => changes++);

  expect(await shell.ask('permissions:add-folder')).toMatchObject({ cancelled: true, folders: [] });
  shell.desktop.dialogs.picks = [computer.folder('.ssh')];
  expect(await shell.ask('permissions:add-folder')).toMatchObject({
    error: 'this location is protected and cannot be a work folder',
    folders: [],
  });
  expect(changes).toBe(0);

  shell.desktop.dialogs.picks = [computer.folder('work')];
  const { folders } = await shell.ask('permissions:add-folder', { agentId: 'maya' });
  expect(folders).toMatchObject([{ path: computer.at('work'), access: 'read', agent_id: 'maya' }]);
  const id = folders[0]?.id ?? '';
  expect((await shell.ask('permissions:folder-access', id, 'write')).folders).toMatchObject([
    { access: 'write' },
  ]);
  expect((await shell.ask('permissions:remove-folder', id)).folders).toEqual([]);
  expect(changes).toBe(3);
});
