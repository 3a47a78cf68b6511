import { chmodSync, closeSync, openSync, rmSync, statSync, writeSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { readFolder } from '../../../tests/support/folders.ts';
import { makePlace, talk } from '../../../tests/support/work-place.ts';
import * as points from './restore-points.ts';
import { watchStep } from './step-watch.ts';
import { undo } from './undo-change.ts';

// the system doesn't tell which files the programs of other accounts have open
vi.mock('../foundation/programs-using-files.ts', async (original) => ({
  ...(await original<object>()),
  holdersOf: async () => new Map(),
  openWork: async () => [],
  ownersWriters: async () => new Map(),
  writersOf: async () => new Map(),
  writersOfDeleted: async () => new Map(),
}));

test.runIf(process.platform === 'linux').each(['restore', 'undo'])(
  'orders that a web server adds to a list after an agent has deleted it come back, and later ones too (%s)',
  async (way) => {
    const { folder, at } = await makePlace({ orders: 'bread' });
    chmodSync(at('orders'), 0o664);
    const server = openSync(at('orders'), 'a');
    const point = await points.before({ folder, reason: 'run_command' });
    const endStep = await watchStep(folder, { owner_id: 'dana', conversation_id: 'talk' }, point);
    rmSync(at('orders'));
    await endStep();
    writeSync(server, ', rolls');
    const back = way === 'undo' ? undo(talk, at('orders')) : points.restore(point?.id ?? '');
    expect(await back).toMatchObject({ ok: true });
    expect(readFolder(folder)).toEqual({ orders: 'bread, rolls' });
    writeSync(server, ', buns');
    closeSync(server);
    expect(readFolder(folder)).toEqual({ orders: 'bread, rolls, buns' });
    expect(statSync(at('orders')).nlink).toBe(1);
  },
);
