import { expect, test } from 'vitest';
import { quietStepLabel } from './step-labels.ts';

test.each([
  ['read_file', '/home/a/prices.csv', 'Reading · /home/a/prices.csv'],
  ['screenshot', undefined, 'Looking at the screen'],
  ['run_command', 'x'.repeat(200), `Running · ${'x'.repeat(120)}`],
  ['agent_run', 'CODEX', 'Codex is working on your computer'],
  ['mcp_call', 'ledger', 'Using ledger'],
  ['agent_stop', '', expect.stringMatching(/^Stopping an agent$/i)],
  ['paint_fence', 'garden', 'From the platform'],
])('a step of the kind %s on this computer', (kind, subject, words) => {
  expect(quietStepLabel({ local_step: { kind, subject } }, { message: 'From the platform' })).toEqual(words);
});

test.each([
  [{ message: ' the agent is now running : Web search. ' }, 'Web search'],
  [{ message: 'The action completed:Mail sent。' }, 'Mail sent'],
  [{ message: '', title: 'הפעולה הסתיימה: חיפוש ברשת.' }, 'חיפוש ברשת'],
  [{ message: 'The action finished late.' }, 'The action finished late'],
  [{}, ''],
])('the platform’s sentence %j', (event, words) => {
  expect(quietStepLabel(undefined, event)).toBe(words);
});
