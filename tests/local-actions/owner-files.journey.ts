import { chmodSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { answered, openAgent, write } from '../support/chat.ts';
import { makeFolder, readFolder } from '../support/folders.ts';
import { openHands } from '../support/hands.ts';

test('a report is saved in Downloads as the card showed it; a link is edited at its real place', async () => {
  const app = await openHands();
  const downloads = join(app.computer.home, 'Downloads');
  const content = `# This week\n\n${'Bread sold well.\n'.repeat(40)}The last line.\n`;
  const report = { filename: 'report.md', content };

  const saved = app.ask('write_file', report);
  const card = await app.card(join(downloads, 'report.md'));
  await expect.poll(() => card.sheet.textContent()).toContain('The last line.');
  await card.sheet.locator('.ask-rest').click();
  await expect.poll(() => card.sheet.textContent()).toContain(content);
  await card.press('Allow once');
  expect(await saved.outcome).toMatchObject({ status: 'completed' });
  expect(readFolder(downloads)).toEqual({ 'report.md': content });

  expect(await app.ask('write_file', report).outcome).toMatchObject({
    status: 'failed',
    error: `${join(downloads, 'report.md')} already exists — pass overwrite:true to replace it`,
  });

  const changed = content.replace('This week', 'Week 52');
  const replaced = app.ask('write_file', { ...report, content: changed, overwrite: true });
  await expect
    .poll(() => card.sheet.locator('.ask-line:is(.removed, .added)').allTextContents())
    .toEqual(['# This week', '# Week 52']);
  await card.press('Allow once');
  expect((await replaced.outcome).result).toMatchObject({ previous_version_kept: true });
  expect(readFolder(downloads)).toEqual({ 'report.md': changed });

  const link = { link: 'tools/backup.sh' };
  const folder = makeFolder({ 'tools/backup.sh': 'echo daily\n', backup: link });
  chmodSync(join(folder, 'backup'), 0o750);
  const edits = [{ old_text: 'daily', new_text: 'weekly' }];
  const edited = app.ask('edit_file', { path: join(folder, 'backup'), edits });
  await (await app.card(join(folder, 'tools/backup.sh'))).press('Allow once');
  await edited.outcome;
  expect(readFolder(folder)).toEqual({ 'tools/backup.sh': 'echo weekly\n', backup: link });
  expect(statSync(join(folder, 'backup')).mode & 0o777).toBe(0o750);
});

test('office work gets done, and neither a hostile pattern nor an endless download does harm', async () => {
  const app = await openHands();
  const files = { 'invoice.pdf': '%PDF', 'long.txt': `${'a'.repeat(1500)}!` };
  const folder = makeFolder(files);
  await app.qv2.permissionsSetMode('bypass');

  let isSearching = true;
  let roundTrips = 0;
  const search = app.ask('search_text', { root: folder, query: '(a+)+$', regex: true });
  void search.outcome.then(() => (isSearching = false));
  for (; isSearching; roundTrips++) await app.qv2.permissionsGet();
  expect(await search.outcome).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('too long'),
  });
  expect(roundTrips).toBeGreaterThan(1);

  const url = `${app.platform.secondAddress}/practice/files/60mib-unannounced.mp4`;
  expect((await app.ask('download_file', { url, path: folder }).outcome).error).toContain('exceeds 52428800');
  expect(readFolder(folder)).toEqual(files);

  await openAgent(app, 'agent-clara');
  await write(app, `Please look through ${folder}.`);
  await app.text('#messages .msg.agent[data-message-id]:last-child').toContain('All done');
  await answered(app);
  expect(readFolder(folder)['invoice summary.md']).toContain(
    'The file invoice.pdf (application/pdf, 4 bytes)',
  );
});
