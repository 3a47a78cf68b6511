import { execFileSync } from 'node:child_process';
import { statSync, utimesSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { attributesOf, giveAttributes } from '../foundation/file-attributes.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import * as log from './activity-log.ts';
import { beforeStep } from './before-step.ts';
import { changes } from './conversation-changes.ts';
import { takeBackUndo, undo, undoRow } from './undo-change.ts';

async function agentRuns(folder: string, command: string) {
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  execFileSync('sh', ['-ec', command], { cwd: folder });
  await end?.();
}

const listed = async () => (await changes(talk)).files.map(({ status, name }) => `${status} ${name}`);

const invoice = (month: string) => `Invoice of ${month}\nFlour 100\nYeast 20\nTotal 120\n`;
const OLD_TIME = 1e9;

/** A folder with two invoices of the same size and date, as an archive may bring them. */
async function makeInvoices() {
  const owners = {
    'Invoices/May.txt': invoice('May'),
    'Invoices/Jun.txt': invoice('Jun'),
    'Archive/list.txt': 'Nothing in here so far',
  };
  const place = await makePlace(owners);
  for (const name of Object.keys(owners)) utimesSync(place.at(name), OLD_TIME, OLD_TIME);
  const state = async () => ({ rows: await listed(), files: readFolder(place.folder) });
  return { ...place, owners, state };
}

test.each([
  ['moved them', 'mv Invoices/* Archive'],
  ['given them other names', 'mv Invoices/Jun.txt Archive/2.txt; mv Invoices/May.txt Archive/1.txt'],
  ['moved and changed them', 'mv Invoices/* Archive; for a in Archive/[JM]*; do echo Paid >> $a; done'],
  ['put one of them in the place of another file', 'mv Invoices/May.txt Archive/list.txt'],
])('a file is at its old place again, and only there, if an agent has %s', async (_, command) => {
  const { folder, at, owners, state } = await makeInvoices();
  await agentRuns(folder, command);
  const before = await state();
  for (const { id } of (await changes(talk)).files) {
    const answer = await undo(talk, id);
    const undone = await state();
    expect(undone.rows, id).toHaveLength(before.rows.length - 2);
    const back = Object.entries(owners).filter(([name]) => !(name in before.files) && name in undone.files);
    expect(back, id).toHaveLength(1);
    expect(undone.files).toMatchObject(Object.fromEntries(back));
    expect(answer).toMatchObject({ ok: true, saved_path: at(back[0]![0]) });
    expect(statSync(at(back[0]![0])).mtimeMs).toBe(OLD_TIME * 1000);

    expect(await takeBackUndo(talk, ('undo_id' in answer && answer.undo_id) || '')).toMatchObject({
      ok: true,
    });
    expect(await state(), id).toEqual(before);
    // in the activity log, the undo has a row for each of the two places
    for (const expected of [undone, before]) {
      const [, row] = await log.list();
      expect(await undoRow(row!.id)).toMatchObject({ ok: true });
      expect(await state(), id).toEqual(expected);
    }
  }
  for (let [file] = (await changes(talk)).files; file; [file] = (await changes(talk)).files)
    expect(await undo(talk, file.id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual(owners);
});

test.each([
  [
    'moved them and changed every line',
    'mv Invoices/* Archive; for a in Archive/[JM]*; do gzip <$a >x; mv x $a; done',
  ],
  [
    'put a date into their names and changed every line',
    'for a in May Jun; do tr a-z A-Z <Invoices/$a.txt >"Archive/2026 $a.txt"; done; rm Invoices/*',
  ],
  ['copied them and deleted the originals', 'cp Invoices/* Archive; rm Invoices/*'],
])(
  'a deleted file comes back, and others that an agent has made stay, if it may have %s',
  async (_, command) => {
    const { folder, at, owners, state } = await makeInvoices();
    await agentRuns(folder, command);
    const before = await state();
    expect(await undo(talk, at('Invoices/May.txt'))).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ ...before.files, 'Invoices/May.txt': invoice('May') });
    for (const name of Object.keys(before.files).filter((each) => !(each in owners)))
      expect(await undo(talk, at(name))).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual(owners);
  },
);

test('of files with the same content, each comes back from where it went', async () => {
  const owners = {
    'cache/.htaccess': 'deny all',
    'bills/.htaccess': 'deny all',
    'drafts/.htaccess': 'deny all',
  };
  const { folder, at } = await makePlace(owners);
  await agentRuns(folder, 'rm cache/.htaccess; mv bills rechnungen; mv drafts entwuerfe');
  expect(await undo(talk, at('cache/.htaccess'))).toMatchObject({ ok: true });
  const names = () => Object.keys(readFolder(folder));
  expect(names()).toEqual(['cache/.htaccess', 'entwuerfe/.htaccess', 'rechnungen/.htaccess']);
  expect(await undo(talk, at('bills/.htaccess'))).toMatchObject({ ok: true });
  expect(names()).toEqual(['bills/.htaccess', 'cache/.htaccess', 'entwuerfe/.htaccess']);
});

test('a moved file that the owner has changed since stays when the original comes back, and goes only by force', async () => {
  const { folder, at, owners } = await makeInvoices();
  await agentRuns(folder, 'mv Invoices/* Archive');
  const paid = { 'Archive/May.txt': 'Paid by card', 'Archive/Jun.txt': 'Paid in cash' };
  fillFolder(folder, paid);
  expect(await undo(talk, at('Invoices/May.txt'))).toMatchObject({ ok: true });
  expect(await undo(talk, at('Archive/Jun.txt'))).toEqual({ ok: false, reason: 'changed_since' });
  const mine = { 'Archive/list.txt': owners['Archive/list.txt'], 'Invoices/May.txt': invoice('May') };
  expect(readFolder(folder)).toEqual({ ...mine, ...paid });
  expect(await undo(talk, at('Archive/Jun.txt'), { force: true })).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ ...owners, 'Archive/May.txt': 'Paid by card' });
});

test('a moved file that a program has open comes back beside it, or nothing is undone', async () => {
  const { folder, at, state } = await makeInvoices();
  await agentRuns(folder, 'mv Invoices/* Archive');
  startAside('exec 4>>Archive/May.txt; touch open; while :; do sleep .1; done', folder);
  await expect.poll(() => readFolder(folder)).toHaveProperty('open');
  const before = await state();
  await expect(undo(talk, at('Archive/May.txt'))).rejects.toThrow('nothing was written');
  expect(await state()).toEqual(before);
  expect(await undo(talk, at('Invoices/May.txt'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ ...before.files, 'Invoices/May.txt': invoice('May') });
});

test.each([
  ['packed', 'tar czf all.tgz Invoices && rm -r Invoices', 'all.tgz'],
  ['first packed and later deleted', 'tar czf all.tgz Invoices', 'all.tgz', 'rm -r Invoices'],
  ['joined', 'cat Invoices/* > all.txt; rm -r Invoices', 'all.txt'],
  ['moved, renamed and changed', 'tr a-z A-Z <Invoices/May.txt >1.txt; rm Invoices/May.txt', '1.txt'],
  [
    'joined under the name of one',
    'cat Invoices/* | gzip >Archive/May.txt; rm Invoices/*',
    'Archive/May.txt',
  ],
  [
    'exchanged',
    'mv Invoices/May.txt x; mv Invoices/Jun.txt Invoices/May.txt; mv x Invoices/Jun.txt',
    'Invoices/Jun.txt',
  ],
])('undo asks before it takes away all that is left of files that an agent has %s', async (_, ...how) => {
  const { folder, at } = await makeInvoices();
  const [command, name, later = 'true'] = how as [string, string, string?];
  await agentRuns(folder, `${command}; echo Done > notes`);
  await agentRuns(folder, later);
  expect(await undo(talk, at(name))).toEqual({ ok: false, reason: 'needed' });
  expect(await undo(talk, at('notes'))).toMatchObject({ ok: true });
  expect(await undo(talk, at(name), { force: true })).toMatchObject({ ok: true });
});

test('taking an undo back asks before it deletes a file, and names the changes that stay undone', async () => {
  const { folder, at } = await makePlace({ 'sheet.txt': invoice('May') });
  await agentRuns(folder, 'gzip sheet.txt');
  const back = await undo(talk, at('sheet.txt'));
  const [row] = await log.list();
  expect(await undo(talk, at('sheet.txt.gz'))).toMatchObject({ ok: true });
  const undoId = ('undo_id' in back && back.undo_id) || '';
  const needed = { ok: false, reason: 'needed' };
  expect([await takeBackUndo(talk, undoId), await undoRow(row!.id)]).toEqual([needed, needed]);
  expect(await takeBackUndo(talk, undoId, { force: true })).toMatchObject({
    ok: true,
    changed_together: { names: ['sheet.txt.gz'] },
  });
  expect(readFolder(folder)).toEqual({});
});

test('a photo whose name an agent has given another one gets its own tags back', async (context) => {
  const { folder, at } = await makePlace({ 'a.jpg': 'a', 'b.jpg': 'b' });
  const tagsOf = async (name: string) => (await attributesOf([at(name)])).get(at(name))?.['user.xdg.tags'];
  for (const [name, value] of Object.entries({ 'a.jpg': '0a', 'b.jpg': '0b' }))
    await giveAttributes(at(name), { 'user.xdg.tags': value });
  if (!(await tagsOf('a.jpg'))) return context.skip(); // not every disk supports tags of files
  await agentRuns(folder, 'rm a.jpg; mv b.jpg a.jpg');
  expect(await undo(talk, at('a.jpg'), { force: true })).toMatchObject({ ok: true });
  expect([readFolder(folder), await tagsOf('a.jpg'), await tagsOf('b.jpg')]).toEqual([
    { 'a.jpg': 'a', 'b.jpg': 'b' },
    '0a',
    '0b',
  ]);
});

test('a page whose name was exchanged with another one isn’t taken for a deleted one of the same size and time', async () => {
  const pages = { '1.bmp': 'page 1', '2.bmp': 'page 2', '3.bmp': 'page 3' };
  const { folder, at } = await makePlace(pages);
  for (const name of Object.keys(pages)) utimesSync(at(name), OLD_TIME, OLD_TIME);
  await agentRuns(folder, 'mv 1.bmp t; mv 2.bmp 1.bmp; mv t 2.bmp; rm 3.bmp');
  expect(await undo(talk, at('1.bmp'))).toEqual({ ok: false, reason: 'needed' });
  expect(await undo(talk, at('3.bmp'))).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ '1.bmp': 'page 2', '2.bmp': 'page 1', '3.bmp': 'page 3' });
});
