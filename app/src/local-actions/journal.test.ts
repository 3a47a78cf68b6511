import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openPracticeDevice } from '../../../tests/support/practice-actions.ts';
import * as journal from './journal.ts';
import { readAction } from './outbox-action.ts';

const { signal } = new AbortController();
const done = { status: 'completed', result: { shown: true }, error: '' } as const;
const claim = (id: string, owner = 'owner-dana') =>
  journal.recordClaimed(readAction({ id }), `token-${id}`, owner);

test('a restart turns what it interrupted into reports and keeps outcomes that are known', async () => {
  await openPracticeDevice();
  for (const id of ['asked', 'running', '__proto__']) claim(id);
  journal.markExecuting('running');
  journal.markResultPending('__proto__', done);

  journal.reconcileOnBoot();
  expect(journal.entries('result_pending')).toMatchObject([
    { id: 'asked', status: 'cancelled', result: { code: 'not_started' } },
    { id: 'running', status: 'failed', result: { code: 'outcome_unknown' } },
    { id: '__proto__', ...done },
  ]);
});

test('a report leaves only when the platform holds the end, and never goes out for another owner', async () => {
  const { platform } = await openPracticeDevice();
  for (const status of [200, 409, 404, 500, 401]) {
    platform.answer(`POST /api/desktop/actions/${status}a/complete`, { status });
    claim(`${status}a`);
  }
  claim('toms', 'owner-tom');
  claim('on-its-way');
  for (const { id } of journal.entries()) journal.markResultPending(id, done);

  expect(await journal.flushResults(signal, ['on-its-way'])).toEqual({
    acknowledged: ['200a', '409a', '404a'],
    kept: ['500a', '401a'],
  });
  const sent = platform.requests('POST /api/desktop/actions/{id}/complete');
  expect(sent).toHaveLength(5);
  expect(sent[0]?.body).toEqual({ claim_token: 'token-200a', ...done });
  expect(journal.entries().map(({ attempts }) => attempts)).toEqual([1, 1, 0, 0]);
});

test('the end of a control session is told until the platform has heard it', async () => {
  const { platform } = await openPracticeDevice();
  for (const id of ['heard', 'unknown', 'lost']) journal.recordPendingStop(id, 'app_quit');
  platform.answer('POST /api/desktop/sessions/unknown/stop', { status: 404 });
  platform.answer('POST /api/desktop/sessions/lost/stop', { status: 500 });
  await journal.flushPendingStops(signal);
  expect(journal.pendingStops()).toMatchObject([{ id: 'lost', reason: 'app_quit' }]);
});

test('a broken journal is set aside, and an action that it lost may not start', async () => {
  const { profile } = await openPracticeDevice();
  claim('lost');
  writeFileSync(join(profile, 'action-journal.json'), '{"actions": {"lo');
  expect(() => journal.markExecuting('lost')).toThrow('no longer holds');
  journal.markResultPending('lost', done);
  expect(journal.entries()).toEqual([]);
  expect(readdirSync(profile).filter((name) => name.includes('.broken-'))).toHaveLength(1);
});
