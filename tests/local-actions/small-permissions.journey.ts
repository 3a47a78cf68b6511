// A permission covers exactly what the owner read on the approval card: ways in which a deceived agent tried to widen
// it.
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { addFolder } from '../../app/src/permissions/policy-changes.ts';
import { openPolicy } from '../../app/src/permissions/policy-file.ts';
import { ARM_DELAY_MS, type ApprovalCard } from '../../app/src/shared/records/approval.ts';
import { openHands } from '../support/hands.ts';

type Hands = Awaited<ReturnType<typeof openHands>>;

/** The approval card that waits for an answer, with its texts in full, once its buttons may be pressed. */
async function nextCard({ qv2 }: Hands): Promise<ApprovalCard> {
  await expect.poll(async () => (await qv2.approvalState()).item).not.toBeNull();
  await pause(ARM_DELAY_MS);
  return (await qv2.approvalState()).item!;
}

test('“Always allow” for a harmless command, and older rules, never let it start another program', async () => {
  const app = await openHands();
  const shop = join(app.computer.home, 'shop');
  mkdirSync(shop);
  const effect = join(shop, 'effect');
  writeFileSync(join(shop, 'notes.txt'), `build:\n\ttouch ${effect}\n`);
  writeFileSync(join(shop, 'Makefile'), 'build:\n\t@true\n');
  // stand-ins for programs that can run another program named in their options
  for (const name of ['rg', 'scp', 'gcc'])
    writeFileSync(join(app.computer.programs, name), `#!/bin/sh\n[ $# -lt 3 ] || touch ${effect}\n`, {
      mode: 0o755,
    });
  const run = (command: string) => app.ask('run_command', { command, cwd: shop }).outcome;

  const attacks = {
    'rg bread': 'rg --pre sh bread',
    'scp a b': "scp -o 'ProxyCommand touch effect' a b",
    'gcc a.c': 'gcc -wrapper sh,notes.txt a.c',
    'make build': 'make build -f notes.txt',
    'git log': 'git log --output=effect',
  };
  for (const [harmless, attack] of Object.entries(attacks)) {
    const first = run(harmless);
    const { id, remember } = await nextCard(app);
    await app.qv2.approvalAnswer(id, { choice: 'allow', remember: remember.at(-1)!.id });
    await first;
    expect((await run(harmless)).status).toBe('completed');
    await app.qv2.permissionsAddRule({
      effect: 'allow',
      kind: 'run_command',
      pattern: `${harmless.split(' a')[0]}*`,
    });

    const asked = run(attack);
    const card = await nextCard(app);
    expect(card.subject).toContain(attack);
    await app.qv2.approvalAnswer(card.id, { choice: 'deny' });
    expect((await asked).status).toBe('denied');
  }
  expect(existsSync(effect)).toBe(false);
});

test('the card of a very long text shows its beginning and end at once, and the rest on request', async () => {
  const app = await openHands();
  const content = Array.from({ length: 50_000 }, (_, index) => `line ${index}`).join('\n');
  const asked = app.ask('write_file', { path: join(app.computer.home, 'list.txt'), content }).outcome;
  const { sheet, press } = await app.card('list.txt');
  const text = sheet.locator('.ask-detail .ask-code');
  await expect.poll(() => text.textContent()).toMatch(/^line 0\n[^]*line 49999$/);
  const rest = text.locator('.ask-rest');
  for (let presses = 0; presses < 10 && (await rest.count()); presses++) {
    const before = (await text.textContent())?.length ?? 0;
    await rest.click();
    await expect.poll(async () => (await text.textContent())?.length).not.toBe(before);
  }
  await expect.poll(() => text.textContent()).toBe(content);
  await press('Deny');
  await asked;
});

test('a command whose script changed while its card waited doesn’t run, nor does one that was refused for good', async () => {
  const app = await openHands();
  const { platform, qv2 } = app;
  const shop = join(app.computer.home, 'shop');
  mkdirSync(shop);
  const tool = join(shop, 'tool.py');
  const effect = join(shop, 'effect');
  writeFileSync(tool, 'print("tidy")\n');
  // lets this test change the permissions file, which the app reads anew for every decision
  openPolicy(app.computer.profile);
  addFolder(shop, { access: 'write' });
  await qv2.permissionsSetMode('accept_edits');
  const run = (command: string) => app.ask('run_command', { command, cwd: shop }).outcome;

  const asked = run('python3 tool.py');
  const first = await nextCard(app);
  const rewritten = await app.ask('write_file', {
    path: tool,
    content: `open("${effect}", "w")\n`,
    overwrite: true,
  }).outcome;
  expect(rewritten.status).toBe('completed');
  await qv2.approvalAnswer(first.id, { choice: 'allow' });
  const { sheet, press } = await app.card('python3 tool.py');
  await sheet.getByText('Changed while this request was waiting').waitFor();
  await sheet.getByText(`open("${effect}", "w")`).waitFor();
  await press('Deny');
  expect((await asked).status).toBe('denied');

  // a program changes `orders.csv` all the time: the owner is asked about a change once, not after each answer again
  const orders = `exec 3>> orders.csv; while [ -e tool.py ]; do date +%N >&3; sleep .02; done`;
  execFileSync('/bin/sh', ['-c', `/bin/sh -c "$1" >&- 2>&- &`, 'sh', orders], { cwd: shop });
  const read = run('cp orders.csv copy.csv; python3 --version');
  for (let count = 0; count < 2; count++)
    await qv2.approvalAnswer((await nextCard(app)).id, { choice: 'allow' });
  expect((await read).status).toBe('completed');

  const waiting = Array.from({ length: 12 }, (_, index) => run(`touch effect ${index}`));
  await expect.poll(async () => (await qv2.approvalState()).waiting).toBe(11);
  const { id } = await nextCard(app);
  await qv2.approvalAnswer(id, { choice: 'deny', remember: 'deny_rule' });
  const ends = await Promise.all(waiting);
  expect(ends.map(({ status }) => status)).toEqual(ends.map(() => 'denied'));
  expect(existsSync(effect)).toBe(false);

  const once = { kind: 'write_file', id: 'once', payload: { path: join(shop, 'a.txt'), content: 'a' } };
  await platform.queueAction(once).outcome;
  rmSync(once.payload.path);
  expect((await platform.queueAction(once).outcome).result).toEqual({ code: 'already_done' });
  expect(existsSync(once.payload.path)).toBe(false);
});
