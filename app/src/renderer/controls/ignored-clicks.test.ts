import { afterEach, expect, test, vi } from 'vitest';
import { ARM_DELAY_MS } from '../../shared/records/approval.ts';
import { ignoreClicksBriefly } from './ignored-clicks.ts';

afterEach(() => void vi.useRealTimers());

test('clicks count again a moment after the last move, in each box by itself', () => {
  vi.useFakeTimers();
  const boxes = [{ dataset: {} }, { dataset: {} }] as HTMLElement[];
  const [cards, queue] = boxes as [HTMLElement, HTMLElement];
  const ignoring = () => boxes.map(({ dataset }) => 'ignoresClicks' in dataset);
  ignoreClicksBriefly(cards);
  ignoreClicksBriefly(queue);
  vi.advanceTimersByTime(ARM_DELAY_MS - 1);
  ignoreClicksBriefly(cards);
  vi.advanceTimersByTime(1);
  expect(ignoring()).toEqual([true, false]);
  vi.advanceTimersByTime(ARM_DELAY_MS);
  expect(ignoring()).toEqual([false, false]);
});
