import { expect, test } from 'vitest';
import { scopeOf } from './calls.ts';
import { readFinding } from './governance.ts';
import { transcriptLines } from './meetings.ts';
import { overviewOf } from './notebook.ts';

test.each([
  [{ user: { id: 7, email: 'dana@x.example' } }, [], 'user_brain:7'],
  [{ id: 'o1' }, [' DANA@x.example '], 'user_brain:o1'],
  [{ id: 'o1', email: ' Dana@X.example' }, ['dana@x.example '], 'global_brain'],
  [{ email: 'dana@x.example' }, [], ''],
])('the brain of %j, with %j sharing one, is "%s"', (me, sharing, scope) => {
  expect(scopeOf(me, sharing)).toBe(scope);
});

test('an overview comes in three forms, and a count of zero is a count', () => {
  expect(overviewOf({ overview_text: 'A', ready_count: 0 })).toMatchObject({ text: 'A', ready_count: 0 });
  expect(overviewOf({ overview: 'B', is_stale: true })).toMatchObject({ text: 'B', isGenerating: true });
  expect(overviewOf({ overview: { overview: 'C' } })).toMatchObject({ text: 'C', ready_count: undefined });
});

test('a transcript is told line by line, in either form', () => {
  const parts = [
    { name: 'Dana', words: [{ text: 'Good' }, 'morning'] },
    { words: 'Hello' },
    { name: 'Ben', words: [] },
  ];
  expect(transcriptLines(parts)).toEqual(['Dana: Good morning', ': Hello']);
  expect(transcriptLines('Dana: Hi\n\n Ben: Hello \n')).toEqual(['Dana: Hi', 'Ben: Hello']);
});

test('a passage can be masked unless it is neither applicable nor fine word for word', () => {
  const canApply = (finding: object) => readFinding(finding).canApply;
  expect([{}, { applicable: false, verbatim_ok: true }, { applicable: false }].map(canApply)).toEqual([
    true,
    true,
    false,
  ]);
});
