import { expect, test, vi } from 'vitest';
import { businessOfWork } from '../platform/business-scope.ts';
import { openSettings } from '../settings/settings-record.ts';
import { ownOrigin, ownPageAddress } from '../shared/own-origin.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { answer } from './registry.ts';

test('what runs for a business is refused without one, whichever is open', async () => {
  const shell = makeShellInMemory();
  useShell(shell);
  answer('goals:create', businessOfWork);
  answer('create:base', businessOfWork);
  expect(await shell.askFrom({ business: 'garden' }, 'goals:create', 'agent-ruth', {})).toBe('garden');
  await expect(shell.askFrom({ business: '' }, 'goals:create', 'agent-ruth', {})).rejects.toThrow(
    'business_missing',
  );
  expect(await shell.askFrom({ business: 'garden' }, 'create:base')).toBe('');
});

test('only the main frame of an own page is answered', async () => {
  const shell = makeShellInMemory();
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  const handler = vi.fn(() => true);
  answer('approval:focus', handler);
  const own = ownPageAddress('main-window');

  for (const sender of [
    { address: own, isMainFrame: false },
    { address: 'about:blank' },
    { address: `${ownOrigin}/assets/icon.png` },
    { address: own.replace(ownOrigin, `${ownOrigin}.other.example`) },
    { address: `https://other.example/#${own}` },
  ]) {
    await expect(shell.askFrom(sender, 'approval:focus'), sender.address).rejects.toThrow('untrusted_sender');
  }
  expect(handler).not.toHaveBeenCalled();
  expect(await shell.askFrom({ address: `${own}?a#b` }, 'approval:focus')).toBe(true);
});
