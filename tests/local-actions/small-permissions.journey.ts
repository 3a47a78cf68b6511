// What the owner allowed once stays as small as it was read: ways in which a fooled agent tried to make it larger.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { ARM_DELAY_MS, type ApprovalCard } from '../../app/src/shared/records/approval.ts';
import { openHands } from '../support/hands.ts';

type Hands = Awaited<ReturnType<typeof openHands>>;

/** The card that waits, however long its texts are. */
async function nextCard({ qv2 }: Hands): Promise<ApprovalCard> {
  await expect.poll(async () => (await qv2.approvalState()).item).not.toBeNull();
  await pause(ARM_DELAY_MS);
  return (await qv2.approvalState()).item!;
}

test('every standing answer to harmless commands, and rules from before, start no other program', async () => {
  const app = await openHands();
  const shop = join(app.computer.home, 'shop');
  mkdirSync(shop);
  const effect = join(shop, 'effect');
  writeFileSync(join(shop, 'notes.txt'), `build:\n\ttouch ${effect}\n`);
  writeFileSync(join(shop, 'Makefile'), 'build:\n\t@true\n');
  // the programs need not be here: each runs whatever its options name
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
