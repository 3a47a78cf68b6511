import { expect, test, vi } from 'vitest';
import { platformCalls } from './platform-calls.ts';
import type { ScreenOpening } from './screen.ts';

const { api } = vi.hoisted(() => ({ api: vi.fn() }));
vi.mock('../../shared/qv2.ts', () => ({ qv2: { screen: { api } } }));
vi.mock('../../controls/unfinished.ts', () => ({ tellUnfinished() {} }));

test('what a screen has begun isn’t sent once more while it is under way, when it was left and opened again', async () => {
  const arrivals: ((answer: string) => void)[] = [];
  api.mockImplementation(() => new Promise((resolve) => arrivals.push(resolve)));
  const open = (business = 'bakery') => {
    const visit = new AbortController();
    const { api } = platformCalls({ business } as ScreenOpening, visit.signal);
    return {
      send: (body: object, path = '/api/orders') => api('POST', path, body),
      leave: () => visit.abort(),
    };
  };
  const first = open();
  const ordered = first.send({ loaves: 3 });
  void first.send({ loaves: 3 }); // in sight, twice is what the owner wants
  expect(api).toHaveBeenCalledTimes(2);
  first.leave();
  const again = open().send({ loaves: 3 });
  expect(api).toHaveBeenCalledTimes(2);
  void open().send({ loaves: 4 });
  void open('garden').send({ loaves: 3 });
  expect(api).toHaveBeenCalledTimes(4);
  for (const [at, arrive] of arrivals.entries()) arrive(`order ${at}`);
  expect([await ordered, await again]).toEqual(['order 0', 'order 0']);
  void open().send({ loaves: 3 }); // another order by now
  expect(api).toHaveBeenCalledTimes(5);
});
