import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { steadyRows, withPlaces } from './steady-rows.ts';

test('a row that has gone keeps its place, one that stays is the fresh one, and a new one comes last', () => {
  const row = (id: string, state = '') => ({ id, state });
  const before = [row('a'), row('b'), row('c')];
  const { rows, gone } = withPlaces(before, [row('n'), row('b', 'new'), row('c')], ({ id }) => id);
  expect(rows).toEqual([row('a'), row('b', 'new'), row('c'), row('n')]);
  expect([...gone]).toEqual(['a']);
});

test('nothing is drawn between press and release, and then the click comes first; a leave lets the rows go, and so does a click for others', async () => {
  const [page, place] = [new EventTarget(), new EventTarget()];
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  const drawList = vi.fn();
  const places = steadyRows(place as HTMLElement, drawList);
  place.dispatchEvent(new Event('pointerdown'));
  places.draw();
  places.draw();
  page.dispatchEvent(new Event('pointerup'));
  expect(drawList).not.toHaveBeenCalled();
  await pause();
  expect([drawList.mock.calls.length, places.isHeld()]).toEqual([1, true]);
  place.dispatchEvent(new Event('pointerleave'));
  expect([drawList.mock.calls.length, places.isHeld()]).toEqual([2, false]);

  place.dispatchEvent(new Event('pointerdown'));
  page.dispatchEvent(new Event('pointerup'));
  places.forget();
  places.draw();
  expect(drawList).toHaveBeenCalledTimes(3);
});
