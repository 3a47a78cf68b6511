import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  cpSync,
  existsSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  type StatsFs,
} from 'node:fs';
import { statfs } from 'node:fs/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { makePlace, origin } from '../../../tests/support/work-place.ts';
import { beforeStep } from './before-step.ts';
import { removeOldPoints, sweepPoints } from './lasting-points.ts';
import { noteUnchanged } from './point-store.ts';
import { previewForOwner } from './owners-restore.ts';
import { before, list, openRestorePoints, restore, saveFolder } from './restore-points.ts';

vi.mock('node:fs/promises', { spy: true });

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
  const { id } = (await before({ folder: others[0]!, reason: 'run_command', mostFiles: 1000 }))!;
  await noteUnchanged(id);
  const points = computer.at('profile/checkpoints');
  const record = readFileSync(`${points}/${id}/meta.json`, 'utf8');
  for (let count = 0; count < 44; count++) {
    cpSync(`${points}/${id}`, `${points}/${id}_${count}`, { recursive: true });
    fillFolder(points, { [`${id}_${count}/meta.json`]: record.replaceAll(id, `${id}_${count}`) });
  }
  await run('last', () => rmSync(`${others[1]}/letter`));

  await openRestorePoints(computer.at('profile'));
  const shown = (await list()).filter(({ is_minor }) => !is_minor);
  expect(shown.map((point) => point.folder)).toEqual([others[1], folder, folder]);
  expect(await restore(morning.id)).toMatchObject({ ok: true, came_back: 1 });
  expect(readFolder(folder)).toEqual({ 'accounts.ods': 'a year of work', notes: 'notes' });
});

test('hundreds of small tasks in one folder don’t push out what was deleted in another', async () => {
  const days = ['monday', 'tuesday', 'wednesday'];
  const { computer, folder, at } = await makePlace(
    Object.fromEntries(days.map((day) => [day, 'by the owner'])),
  );
  for (const day of days) {
    const request = { kind: 'run_command', agent_id: 'maya', place: [folder] } as const;
    const end = await beforeStep(folder, { ...origin, run_id: day }, request);
    rmSync(at(day));
    await end?.();
  }
  const stock = fillFolder(computer.at('Stock'), { 'list.csv': '' });
  const { id } = (await saveFolder(stock, origin, 'run_command'))!;
  const points = computer.at('profile/checkpoints');
  const record = readFileSync(`${points}/${id}/meta.json`, 'utf8');
  for (let count = 0; count < 410; count++)
    fillFolder(points, { [`${id}_${count}/meta.json`]: record.replaceAll(id, `${id}_${count}`) });
  await sweepPoints(new Set());
  const left = await list();
  expect(left.length).toBeLessThan(410);
  expect(left.filter((point) => point.folder === folder)).toHaveLength(days.length);
});

test('what the owner writes beside a film that is too large to be saved is saved before the next command', async () => {
  const { folder } = await makePlace({ film: 'x'.repeat(99) });
  vi.mocked(statfs).mockResolvedValue({ bavail: 500, bsize: 1 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  const run = async (text?: string) => {
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    if (text) fillFolder(folder, { speech: text });
    await end?.();
  };
  await run();
  fillFolder(folder, { speech: 'two hours of work' });
  await run('short');
  const [newest] = await list();
  await restore(newest!.id);
  expect(readFolder(folder)).toMatchObject({ speech: 'two hours of work' });
});

test('what an agent wrote over comes back also after the owner has worked beside a long task', async () => {
  const { folder, at } = await makePlace({ letter: 'Dear', list: '' });
  async function run(work: () => void) {
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    work();
    await end?.();
  }
  await run(() => fillFolder(folder, { log: 'begun' }));
  fillFolder(folder, { letter: 'Dear, as agreed' });
  await run(() => fillFolder(folder, { letter: 'Hello' }));
  for (let count = 0; count < 11; count++) {
    appendFileSync(at('list'), 'x');
    await run(() => appendFileSync(at('log'), 'x'));
  }
  await restore((await list()).at(-1)!.id);
  expect(readFolder(folder)).toMatchObject({ letter: 'Dear, as agreed' });
});

test('the film that an agent has deleted last comes back, also if earlier ones have taken all the room', async () => {
  const films = ['first', 'second', 'third', 'fourth'];
  const others = ['one more', 'and another'];
  const { folder, at } = await makePlace(
    Object.fromEntries([...films, ...others].map((name) => [name, name])),
  );
  [...others, ...films.toReversed()].forEach((name, index) =>
    truncateSync(at(name), 200 * 1024 ** 2 + index),
  );
  vi.mocked(statfs).mockResolvedValue({ bavail: 9500, bsize: 1024 ** 2 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  for (const run_id of films) {
    const request = { kind: 'run_command', agent_id: 'maya', place: [folder] } as const;
    const end = await beforeStep(folder, { ...origin, run_id }, request);
    rmSync(at(run_id));
    await end?.();
  }
  expect(await restore((await list())[0]!.id)).toMatchObject({ ok: true, came_back: 1 });
  expect(existsSync(at('fourth'))).toBe(true);
});

test('films that an agent deleted are not pushed out by copies of those that are still there', async () => {
  const films = ['first', 'second', 'third', 'fourth'];
  const { folder, at } = await makePlace(Object.fromEntries(films.map((name) => [name, name])));
  films.forEach((name, index) => truncateSync(at(name), 150 * 1024 ** 2 + index));
  vi.mocked(statfs).mockResolvedValue({ bavail: 8000, bsize: 1024 ** 2 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  for (const run_id of ['first', 'second']) {
    const request = { kind: 'run_command', agent_id: 'maya', place: [folder] } as const;
    const end = await beforeStep(folder, { ...origin, run_id }, request);
    rmSync(at(run_id === 'first' ? 'second' : 'list'), { force: true });
    fillFolder(folder, { list: run_id });
    await new Promise((done) => setTimeout(done, 500));
    await end?.();
  }
  await sweepPoints(new Set()); // as before the next command
  const points = await list();
  expect(await restore(points.at(-1)!.id)).toMatchObject({ ok: true, came_back: 1 });
  expect(existsSync(at('second'))).toBe(true);
});

test.each([
  ['it is too large', 300 * 1024 ** 2, Infinity],
  ['that takes too long', 9, 0],
])(
  'a file elsewhere that a command deletes comes back even if it wasn’t copied before, since %s',
  async (_, size, until) => {
    const { computer, folder } = await makePlace();
    const films = fillFolder(computer.at('Films'), { film: 'a film' });
    truncateSync(`${films}/film`, size);
    vi.mocked(statfs).mockResolvedValue({ bavail: 8000, bsize: 1024 ** 2 } as StatsFs);
    onTestFinished(() => void vi.mocked(statfs).mockReset());
    const point = await saveFolder(films, origin, 'run_command', { isOther: true, until });
    expect(point).toMatchObject({ covered: false, uncovered: { names: ['film'] } });
    const request = { kind: 'run_command', agent_id: 'maya', place: [folder], dirs: [films] } as const;
    const end = await beforeStep(folder, origin, request);
    rmSync(`${films}/film`);
    await end?.();
    expect(await restore(point!.id)).toMatchObject({ ok: true, came_back: 1 });
    expect(statSync(`${films}/film`).size).toBe(size);
  },
);

test.runIf(process.platform === 'linux')(
  'a restore point stays for longer than a week while a program writes into a file that an agent has replaced',
  async () => {
    const { computer, folder, at } = await makePlace({ orders: 'bread' });
    const shop = 'exec 3>> orders; while [ -e orders ]; do sleep .05; done';
    const pid = startAside(shop, folder);
    const replaced = `/proc/${pid}/fd/3`;
    await expect.poll(() => existsSync(replaced)).toBe(true);
    const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
    execFileSync('sed', ['-i', 's/bread/cake/', at('orders')]);
    await end?.();

    const [now, day] = [Date.now(), 24 * 3600_000];
    vi.spyOn(Date, 'now').mockReturnValue(now + 8 * day);
    onTestFinished(() => void vi.mocked(Date.now).mockRestore());
    const pointsAfter = async (lastOrder: number) => {
      utimesSync(replaced, lastOrder / 1000, lastOrder / 1000);
      await openRestorePoints(computer.at('profile'));
      return (await list()).length;
    };
    expect(await pointsAfter(now + 7 * day)).toBe(1);
    expect(await pointsAfter(now)).toBe(0);
  },
);

test('no restore point is deleted while the owner looks at what a restore would change', async () => {
  const { folder, at } = await makePlace({ letter: 'Dear' });
  const { id } = (await before({ folder, reason: 'run_command' }))!;
  rmSync(at('letter'));
  const inAWeek = Date.now() + 8 * 24 * 3600_000;
  vi.spyOn(Date, 'now').mockReturnValue(inAWeek);
  onTestFinished(() => void vi.mocked(Date.now).mockRestore());
  const [shown] = await Promise.all([previewForOwner(id), removeOldPoints()]);
  expect(shown).toMatchObject({ ok: true, files: [{ rel: 'letter', does: 'recreate' }] });
  await removeOldPoints();
  expect(await restore(id)).toMatchObject({ ok: true, came_back: 1 });
  const inTwoHours = performance.now() + 2 * 3600_000;
  vi.spyOn(performance, 'now').mockReturnValue(inTwoHours);
  onTestFinished(() => void vi.mocked(performance.now).mockRestore());
  await removeOldPoints();
  expect(await list()).toEqual([]);
});
