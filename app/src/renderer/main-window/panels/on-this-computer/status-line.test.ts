import { expect, test } from 'vitest';
import { statusLine } from './status-line.ts';

type Entry = Parameters<typeof statusLine>[0];

test.each<[string, Partial<Entry>]>([
  [
    'Done · Ran without approval: inside a work folder',
    { answer: 'automatic', decided_by: 'inside a work folder' },
  ],
  [
    'Done · Ran without approval: your rule for echo (a) *',
    { answer: 'automatic', decided_by: 'an allow rule matches (run_command(echo (a) *))' },
  ],
  [
    'Denied · Based on your permissions: one of your rules',
    {
      status: 'denied',
      answer: 'policy',
      decided_by: 'a deny rule matches (screenshot())',
      error: "this computer's permission policy refused it: a deny rule matches",
    },
  ],
  ['Denied · You denied it', { status: 'denied', answer: 'denied', error: 'the owner declined' }],
  ['Denied · You denied it', { status: 'denied', error: 'the owner declined the session' }],
  [
    'Denied · Based on your permissions: one of your rules',
    {
      status: 'denied',
      error: "this computer's permission policy refused the session: a deny rule matches",
    },
  ],
  [
    'Canceled · You allowed it and added /a (b) as a work folder · The agent’s task was stopped',
    {
      status: 'cancelled',
      answer: 'allowed (work folder: /a (b)), then withdrawn (run stopped)',
      error: 'the run that asked for this was stopped before it could start; nothing was executed',
    },
  ],
  ['Canceled · The app was closed', { status: 'cancelled', error: 'the app stopped before execution' }],
  ['Failed · This no longer exists.', { status: 'failed', error: "ENOENT: no such file, open '/a'" }],
  ['Done · You allowed it once · Undone', { answer: 'allowed once', undone_at: '2026-01-01' }],
  ['Started · You chose to always allow it', { status: 'started', answer: 'allowed (remembered)' }],
  ['Ended · Expired', { status: 'ended', answer: 'expired' }],
  ['Ended · Stopped before it finished', { status: 'ended', answer: 'stopped_by_owner' }],
  [
    'paused · by a later version · odd',
    { status: 'paused' as never, answer: 'by a later version', error: 'odd' },
  ],
  [
    'Failed · Files restored: 2 · Removed: 1 · Couldn’t restore (3): a: b.txt, c, +1',
    {
      status: 'failed',
      answer: 'owner',
      error: 'a: b.txt: EACCES; c: behind a link',
      counts: { came_back: 2, removed: 1, failed_count: 3 },
    },
  ],
])('%s', (line, entry) => {
  expect(statusLine({ status: 'completed', ...entry }).replace(/[\u2066-\u2069]/g, '')).toBe(line);
});
