import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeWindowFocus } from './window-focus.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[string, (focus: ReturnType<typeof makeWindowFocus>) => void, string[], boolean]>([
  ['between two documents it stays', (focus) => (focus.note(false), focus.note(true)), ['focused'], true],
  ['gone for longer, it is elsewhere', (focus) => focus.note(false), ['focused', 'blurred'], false],
  [
    'once another window has it, that is told once',
    (focus) => (focus.note(false), focus.lose()),
    ['focused', 'blurred'],
    false,
  ],
  ['a closed window tells nothing more', (focus) => (focus.note(false), focus.forget()), ['focused'], false],
])('%s', (_, then, expected, isHere) => {
  const told: string[] = [];
  const focus = makeWindowFocus({
    isShown: () => true,
    focused: () => told.push('focused'),
    blurred: () => told.push('blurred'),
  });
  focus.note(true);
  then(focus);
  vi.advanceTimersByTime(60);
  expect(told).toEqual(expected);
  expect(focus.isHere()).toBe(isHere);
});

test('a hidden window never has it', () => {
  const focus = makeWindowFocus({ isShown: () => false, focused: expect.unreachable, blurred() {} });
  focus.note(true);
  expect(focus.isHere()).toBe(false);
});
