import { expect, test, vi } from 'vitest';
import { makeAgentInputGuard } from './agent-input-guard.ts';
import { noTray } from './desktop/services.ts';
import type { GlobalKeys, Notice, TrayEntry } from './types.ts';

test('a choice in the tray, in a notice or by a shortcut counts only while no agent has the mouse', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const guard = makeAgentInputGuard();
  const told: string[] = [];
  const runs: (() => void)[] = [];
  const desktop = guard.hearOnlyOwner({
    tray: {
      ...noTray,
      show: (_icon, onClick) => runs.push(onClick),
      setMenu: (entries) => runs.push(...entries.map((entry) => (entry as TrayEntry).run)),
    },
    notices: {
      async show({ onClick }: Notice) {
        if (onClick) runs.push(onClick);
        return { shown: true };
      },
    },
    shortcuts: { register: (_keys: GlobalKeys, run) => runs.push(run), unregisterAll() {} },
  });
  desktop.tray.show('', () => told.push('icon'));
  desktop.tray.setMenu([{ label: '', run: () => told.push('entry') }]);
  void desktop.notices.show({ title: '', body: '', onClick: () => told.push('notice') });
  desktop.shortcuts.register({ modifiers: [], key: 'Space' }, () => told.push('keys'));
  const chooseAll = () => runs.forEach((run) => run());

  await guard.give(async () => chooseAll(), vi.fn());
  chooseAll(); // the desktop may report a click a little later
  expect(told).toEqual([]);
  vi.advanceTimersByTime(1000);
  chooseAll();
  expect(told).toEqual(['icon', 'entry', 'notice', 'keys']);
  vi.useRealTimers();
});

test('a dialog of the system stops the input that is under way, and lets none begin', async () => {
  const guard = makeAgentInputGuard();
  const stop = vi.fn();
  let answer = (_yes: boolean) => {};
  let asked: Promise<boolean> | undefined;
  await guard.give(async () => {
    asked = guard.duringDialog(new Promise<boolean>((resolve) => (answer = resolve)));
  }, stop);
  expect(stop).toHaveBeenCalledOnce();
  const input = vi.fn(async () => 'done');
  await expect(guard.give(input, stop)).rejects.toThrow('only the owner may answer');
  expect(input).not.toHaveBeenCalled();
  answer(true);
  expect(await asked).toBe(true);
  expect(await guard.give(input, stop)).toBe('done');
});
