import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { makePlace, origin } from '../../../tests/support/work-place.ts';
import { beforeStep } from './before-step.ts';
import { noteUnchanged } from './point-store.ts';
import { before, list, openRestorePoints, restore } from './restore-points.ts';

test("commands that might work in many folders don't push out the point of this morning", async () => {
  const { computer, folder, at } = await makePlace({ 'accounts.ods': 'a year of work', notes: 'notes' });
  const others = ['Client 1', 'Client 2'].map((name) => fillFolder(computer.at(name), { letter: 'Dear' }));
  const run = async (run_id: string, work: () => void) => {
    const request = { kind: 'run_command', agent_id: 'maya', place: [folder], dirs: others } as const;
    const end = await beforeStep(folder, { ...origin, run_id }, request);
    work();
    await end?.();
  };
  await run('morning', () => rmSync(at('accounts.ods')));
  const morning = (await list()).at(-1)!;
  for (let count = 0; count < 45; count++) {
    const point = await before({ folder: others[0]!, reason: 'run_command', mostFiles: 1000 });
    await noteUnchanged(point!.id);
  }
  await run('last', () => rmSync(`${others[1]}/letter`));

  await openRestorePoints(computer.at('profile'));
  const shown = (await list()).filter(({ is_minor }) => !is_minor);
  expect(shown.map((point) => point.folder)).toEqual([others[1], folder, folder]);
  expect(await restore(morning.id)).toMatchObject({ ok: true, came_back: 1 });
  expect(readFolder(folder)).toEqual({ 'accounts.ods': 'a year of work', notes: 'notes' });
});
