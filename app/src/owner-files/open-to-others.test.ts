import { chmodSync, closeSync, openSync, rmSync, writeSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { readFolder } from '../../../tests/support/folders.ts';
import { makePlace } from '../../../tests/support/work-place.ts';
import * as points from './restore-points.ts';
import { watchStep } from './step-watch.ts';

// the system doesn't tell which files the programs of other accounts have open
vi.mock('../foundation/programs-using-files.ts', async (original) => ({
  ...(await original<object>()),
  holdersOf: async () => new Map(),
  openWork: async () => [],
  ownersWriters: async () => new Map(),
  writersOf: async () => new Map(),
  writersOfDeleted: async () => new Map(),
}));

test.runIf(process.platform === 'linux')(
  'orders that a web server adds to a list after an agent has deleted it come back',
  async () => {
    const { folder, at } = await makePlace({ orders: 'bread' });
    chmodSync(at('orders'), 0o664);
    const server = openSync(at('orders'), 'a');
    const point = await points.before({ folder, reason: 'run_command' });
    const endStep = await watchStep(folder, { owner_id: 'dana', conversation_id: 'talk' }, point);
    rmSync(at('orders'));
    await endStep();
    writeSync(server, ', rolls');
    closeSync(server);
    expect(await points.restore(point?.id ?? '')).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ orders: 'bread, rolls' });
  },
);
