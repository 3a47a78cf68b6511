import { expect, test, vi } from 'vitest';

vi.stubGlobal('location', { origin: 'http://team.example', search: '', hostname: 'team.example' });
const { freePlace, hasRoom, isInSight, lineTo } = await import('./free-place.ts');
const { taskIcon } = await import('./task-icons.ts');

const card = { left: 400, right: 560, top: 300, bottom: 480 };
const area = { left: 0, right: 1200, top: 60, bottom: 900 };
const free = { cards: [], taken: [], area, whole: area, size: 1, rtl: false };

test('a circle stands on the near side of its card, above it when that is taken, and never on another circle', () => {
  expect(freePlace(card, free)).toEqual({ x: 144, y: 0 });
  expect(freePlace(card, { ...free, rtl: true })).toEqual({ x: -144, y: 0 });
  const beside = { left: 580, right: 740, top: 100, bottom: 700 };
  expect(freePlace(card, { ...free, cards: [beside] })).toEqual({ x: 0, y: -188 });
  const first = freePlace(card, free);
  const taken = [{ x: 480 + first.x, y: 390 + first.y }];
  expect(freePlace(card, { ...free, taken })).not.toEqual(first);
  const belowTheEdge = { ...card, top: 1300, bottom: 1480 };
  expect(freePlace(belowTheEdge, { ...free, whole: { ...area, bottom: 2000 } })).toEqual(first);
  const atTheEdge = { x: 480, y: area.bottom };
  expect([isInSight(atTheEdge, card, free), isInSight(atTheEdge, belowTheEdge, free)]).toEqual([false, true]);
});

test('among many cards a circle goes where it covers none, with its caption', () => {
  const cards = Array.from({ length: 24 }, (_, at) => {
    const [left, top] = [20 + (at % 6) * 175, 80 + Math.floor(at / 6) * 195];
    return { left, right: left + 160, top, bottom: top + 180 };
  });
  const [own] = cards.splice(8, 1);
  const { x, y } = freePlace(own!, { ...free, cards });
  const middle = { x: (own!.left + own!.right) / 2 + x, y: (own!.top + own!.bottom) / 2 + y };
  expect(hasRoom(middle, { ...free, cards: [...cards, own!] })).toBe(true);
});

test('where the cards leave no room, a circle goes below them, and never under the toolbar', () => {
  const cards = [{ left: 0, right: 1200, top: 190, bottom: 900 }];
  const { y } = freePlace(card, { ...free, cards });
  expect(390 + y).toBeGreaterThan(900);
  const hidden = { x: 480, y: 90 };
  expect([hasRoom(hidden, { ...free, whole: { ...area, top: 0 } }), hasRoom(hidden, free)]).toEqual([
    true,
    false,
  ]);
});

test('the line runs from edge to edge, and is gone when they touch', () => {
  expect(lineTo(card, { x: 680, y: 390 }, 35)).toBe('M560.0 390.0L645.0 390.0');
  expect(lineTo(card, { x: 580, y: 390 }, 35)).toBe('');
});

test.each([
  [{ label: 'Write a post about our logo' }, 'mega'],
  [{ label: 'Draft the video script' }, 'pen'],
  [{ label: 'Design a logo' }, 'image'],
  [{ label: 'Happy days' }, 'spark'],
  [{ icon: 'chart', label: 'Write an email' }, 'chart'],
  [{ label: 'Weekly', prompt: 'a sales report' }, 'chart'],
])('the task %j has the icon %s', (task, icon) => {
  expect(taskIcon(task)).toBe(icon);
});
