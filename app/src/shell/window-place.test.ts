import { describe, expect, test } from 'vitest';
import { makeWindowPlace, type WindowPlace } from './window-place.ts';

const displays = [
  { id: 'beside', primary: false, x: 1600, y: 0, width: 800, height: 600 },
  { id: 'first', primary: true, x: 0, y: 30, width: 1600, height: 870 },
].map(({ id, primary, ...area }) => ({ id, primary, bounds: area, workArea: area, scale: 1 }));

const centred = { left: 500, top: 265, width: 600, height: 400 };

describe('a window is made', () => {
  test.each<[string, (place: WindowPlace) => void, object]>([
    ['out of sight, in the middle of the first display', () => {}, { ...centred, windowState: 'minimized' }],
    ['out of sight also when it is shown next', (place) => place.show(), { windowState: 'minimized' }],
    [
      'in sight only when it fills the screen',
      (place) => (place.maximise(), place.show()),
      { ...centred, windowState: 'maximized' },
    ],
    [
      'out of sight when it is to fill the screen later',
      (place) => place.maximise(),
      { windowState: 'minimized' },
    ],
    [
      'where it was put',
      (place) => place.change({ x: 5, y: 6 }),
      { left: 5, top: 6, width: 600, height: 400 },
    ],
    [
      'in the middle in its latest size',
      (place) => place.change({ width: 1600, height: 2000 }),
      { left: 0, top: 30, width: 1600, height: 2000 },
    ],
  ])('%s', (_, ask, expected) => {
    const place = makeWindowPlace({ width: 600, height: 400 });
    ask(place);
    expect(place.toBeMade(displays, true)).toMatchObject(expected);
  });

  test('as it is wanted where nothing can hide it', () => {
    expect(makeWindowPlace({ width: 600, height: 400 }).toBeMade([], false)).toEqual({
      ...{ left: 420, top: 250, width: 600, height: 400 },
      windowState: 'normal',
    });
  });
});

test.each<[string, boolean, (place: WindowPlace) => void, string[]]>([
  ['a maximised one that was made out of sight', true, (place) => place.maximise(), ['maximized']],
  ['a minimised one, which the desktop restores', true, (place) => (place.show(), place.minimise()), []],
  ['a minimised one without a desktop', false, (place) => (place.show(), place.minimise()), ['normal']],
  [
    'one that was maximised before, without a desktop',
    false,
    (place) => (place.maximise(), place.minimise()),
    ['normal', 'maximized'],
  ],
])('showing %s', (_, byDesktop, before, expected) => {
  const place = makeWindowPlace({ width: 600, height: 400 });
  place.toBeMade(displays, byDesktop);
  before(place);
  expect(place.toFollowShowing(place.show(), byDesktop)).toEqual(expected);
  expect([place.isShown(), place.isMinimised()]).toEqual([true, false]);
  place.hide();
  // the desktop shows the window again as it was
  if (byDesktop) expect(place.toFollowShowing(place.show(), byDesktop)).toEqual([]);
});

test('what the owner does to it holds; the size of a maximised or minimised one is not its own', () => {
  const place = makeWindowPlace({ width: 600, height: 400 });
  const own = { x: 10, y: 20, width: 700, height: 500 };
  place.note({ left: 10, top: 20, width: 700, height: 500, windowState: 'normal' });
  expect(place.bounds()).toEqual(own);
  place.note({ left: 0, top: 0, width: 1600, height: 870, windowState: 'maximized' });
  expect(place.bounds()).toEqual(own);
  place.minimise();
  place.show();
  expect(place.toFollowShowing({ minimised: true }, false)).toEqual(['normal', 'maximized']);
});
