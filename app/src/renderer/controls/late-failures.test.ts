import { beforeEach, expect, test, vi } from 'vitest';

const { shown } = vi.hoisted(() => ({ shown: [] as string[] }));
vi.mock('./toast.ts', () => ({ toast: (text: string) => void shown.push(text) }));
vi.mock('../words/lookup.ts', () => ({
  tf: (_: string, words: { name: string; why: string }) => words.name + words.why,
}));
vi.mock('../words/isolate.ts', () => ({ inOwnDirection: (name: string) => name }));

const { reportLateFailure, shownInItsPlace, toastFailure } = await import('./late-failures.ts');

beforeEach(() => void shown.splice(0));

const aMoment = () => new Promise((resolve) => setTimeout(resolve, 5));

test.each<[string, (goals: Error, mail: Error) => unknown, string[]]>([
  ['two that fail at once are both told', () => {}, ['Goals: no', 'Mail: no']],
  [
    'one that several layers report is told once, also in other words',
    (goals) => {
      reportLateFailure('New goal', ': refused', goals);
      reportLateFailure('New goal', ': refused', new Error('refused', { cause: goals }));
    },
    ['Goals: no', 'Mail: no'],
  ],
  [
    'one that its own code tells isn’t told again, and the other one still is',
    (goals) => toastFailure(goals, 'Not saved'),
    ['Not saved', 'Mail: no'],
  ],
  [
    'the toast of something else is nobody’s failure',
    () => toastFailure(new Error('copy'), 'Not copied'),
    ['Not copied', 'Goals: no', 'Mail: no'],
  ],
  ['one that shows in its place needs no more words', (goals) => shownInItsPlace(goals), ['Mail: no']],
  [
    'one that its own code tells too late was told already',
    async (goals) => {
      await aMoment();
      toastFailure(goals, 'Not saved');
    },
    ['Goals: no', 'Mail: no'],
  ],
])('%s', async (_, then, expected) => {
  const [goals, mail] = [new Error('goals'), new Error('mail')];
  reportLateFailure('Goals', ': no', goals);
  reportLateFailure('Mail', ': no', mail);
  await then(goals, mail);
  await aMoment();
  expect(shown).toEqual(expected);
});
