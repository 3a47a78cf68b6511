import { expect, test } from 'vitest';
import { answersOfRuns, rowAfterGroup, type RowAbove } from './step-places.ts';

const minute = (n?: number) => (n ? `2026-03-01T08:${n}:00` : undefined);

test.each([
  ['the first reply from its start on', 21, 22, 'first'],
  ['a reply of the very moment', 25, 25, 'first'],
  ['the next reply when it wrote none', 26, 27, 'second'],
  ['nothing when no reply followed', 41, undefined, undefined],
  ['nothing without a start', undefined, 22, undefined],
  ['nothing when it belongs to an earlier page', 10, 12, undefined],
])('a run has led to %s', (_, began, ended, id) => {
  const answerOf = answersOfRuns([
    { id: 'asked', role: 'user', content: '', created_at: minute(20) },
    { id: 'first', role: 'assistant', content: '', created_at: minute(25) },
    { id: 'asked again', role: 'user', content: '', created_at: minute(30) },
    { id: 'second', role: 'assistant', content: '', created_at: minute(40) },
  ]);
  expect(answerOf({ created_at: minute(began), finished_at: minute(ended) })?.id).toBe(id);
});

test('a run that wrote several replies has led to the last', () => {
  const answerOf = answersOfRuns(
    ['one', 'one', 'two'].map((run_id, id) => ({
      id,
      run_id,
      role: 'assistant',
      content: '',
      created_at: minute(20 + id),
    })),
  );
  expect(answerOf({ run_id: 'one', created_at: minute(20) })?.id).toBe(1);
});

test.each([
  ['message', undefined],
  ['interim interim message interim', 1],
  ['note interim', undefined],
  ['joined:9 note joined:7 joined:3', 2],
  ['interim joined:3', 0],
  ['message joined:9', undefined],
  ['question:4 question:9', undefined],
  ['question:9 question:4', 0],
  ['question:9 interim note question:8 message', 3],
])('with "%s" above its answer, a group from 5 to 7 stands before row %s', (written, expected) => {
  const rows = written.split(' ').map((row, index) => {
    const [kind, at] = row.split(':');
    return { kind: kind as RowAbove['kind'], at: Number(at ?? 0), index };
  });
  expect(rowAfterGroup(rows, { startedAt: 5, ms: 2 })?.index).toBe(expected);
});
