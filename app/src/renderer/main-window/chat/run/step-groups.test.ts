import { expect, test } from 'vitest';
import type { LoggedEvent } from '../../../../shared/records/chat.ts';
import { addWorkStep, newGroup, pastGroups, type StepGroup } from './step-groups.ts';
import { changeTitle, thoughtLabel } from './thoughts-and-changes.ts';

const lines = ({ entries }: StepGroup) =>
  entries.map((entry) => (entry.kind === 'step' ? `${entry.status} ${entry.event.message}` : entry.kind));

test.each<[string, [type: string, words: string, key?: string][], string[]]>([
  [
    'an end closes its own start and keeps those words',
    [
      ['tool_started', 'A', 'a'],
      ['tool_started', 'B', 'b'],
      ['tool_completed', 'Over', 'a'],
    ],
    ['done A', 'running B'],
  ],
  [
    'a failure puts its own words there',
    [
      ['tool_started', 'A', 'a'],
      ['tool_error', 'No access', 'a'],
    ],
    ['error No access'],
  ],
  [
    'an end without a key is a step of its own',
    [
      ['tool_started', 'A'],
      ['tool_completed', 'B'],
    ],
    ['running A', 'done B'],
  ],
  [
    'the same words twice are one step',
    [
      ['browser_step', 'A'],
      ['browser_step', 'A'],
    ],
    ['running A'],
  ],
  [
    'a failure is not lost among equal words',
    [
      ['tool_completed', 'A', 'a'],
      ['tool_started', 'A', 'b'],
      ['tool_error', 'A', 'b'],
    ],
    ['error A'],
  ],
])('live, %s', (_, events, expected) => {
  const group = newGroup('run', 0, true);
  for (const [event_type, message, tool_call_id] of events)
    addWorkStep(group, { event_type, message, metadata: { tool_call_id } });
  expect(lines(group)).toEqual(expected);
});

test('a run of the log falls into groups at its notes, each with its own time', () => {
  const second = (n: number) => `2026-03-01T08:00:${n}`;
  const change = { items: [{ after: 1 }] };
  const events: LoggedEvent[] = [
    { type: 'step_note', message: 'Forgotten' },
    { type: 'step_note', message: ' Looking ' },
    { type: 'tool_started', message: 'Read' },
    { type: 'model_thinking', message: 'Hm' },
    { type: 'tool_completed', message: 'Read it' },
    { type: 'approval_requested', message: 'Asked' },
    { type: 'user_input_received', message: 'Yes' },
    { type: 'run_pending', message: 'Waiting' },
    { type: 'step_note', message: 'Writing', at: second(14) },
    { type: 'tool_completed', message: 'Wrote', metadata: { change } },
    { type: 'tool_completed', message: 'Saved', metadata: { change: { items: [] } } },
    { type: 'tool_started', message: 'Send' },
    { type: 'tool_error', message: 'Send' },
    { type: 'step_note', message: 'Nothing follows', at: second(25) },
  ];
  const groups = pastGroups({ id: 'run', created_at: second(10), finished_at: second(30), events });
  expect(groups.map((group) => [group.note, group.ms, lines(group)])).toEqual([
    ['Looking', 4000, ['done Read', 'thought', 'done Asked']],
    ['Writing', 11_000, ['change', 'done Saved', 'error Send']],
  ]);
});

test('thoughts and changes are named by what is known of them', () => {
  expect([400, 1500].map(thoughtLabel)).toEqual(['Thought briefly', 'Thought for 2s']);
  const changes = [
    { kind: 'records', count: 3 },
    { kind: 'records', count: 1 },
    { kind: 'records' },
    { kind: 'odd' },
  ];
  expect(changes.map((change) => changeTitle({ ...change, items: [] }))).toEqual([
    '3 records changed',
    'Record changed',
    'Record changed',
    'File changed',
  ]);
});
