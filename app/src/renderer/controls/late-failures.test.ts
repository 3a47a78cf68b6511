import { beforeEach, expect, test, vi } from 'vitest';

const { told, shown } = vi.hoisted(() => ({ told: new Set<() => void>(), shown: [] as string[] }));
vi.mock('./toast.ts', () => ({
  onErrorToast: (hear: () => void) => (told.add(hear), () => told.delete(hear)),
  toast(text: string) {
    shown.push(text);
    told.forEach((hear) => hear());
  },
}));
vi.mock('../words/lookup.ts', () => ({
  tf: (_: string, words: { name: string; why: string }) => words.name + words.why,
}));
vi.mock('../words/isolate.ts', () => ({ inOwnDirection: (name: string) => name }));

const { toast } = await import('./toast.ts');
const { reportLateFailure, shownInItsPlace } = await import('./late-failures.ts');

beforeEach(() => void shown.splice(0));

const [goals, mail] = [new Error('goals'), new Error('mail')];

test.each<[string, () => void, string[]]>([
  [
    'two that fail at once are both told',
    () => {
      reportLateFailure('Goals', ': no', goals);
      reportLateFailure('Mail', ': no', mail);
    },
    ['Goals: no', 'Mail: no'],
  ],
  [
    'one that several layers report is told once',
    () => {
      reportLateFailure('Goals', ': no', goals);
      reportLateFailure('New goal', ': refused');
    },
    ['Goals: no'],
  ],
  [
    'one that its own code tells isn’t told again, and the other one still is',
    () => {
      reportLateFailure('Goals', ': no', goals);
      reportLateFailure('Mail', ': no', mail);
      toast('Not sent', 'error');
    },
    ['Not sent', 'Goals: no'],
  ],
  [
    'one that shows in its place needs no more words',
    () => {
      reportLateFailure('Goals', ': no', goals);
      shownInItsPlace();
    },
    [],
  ],
])('%s', async (_, fail, expected) => {
  fail();
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(shown).toEqual(expected);
  expect(told.size).toBe(0);
});
