import { expect, test, vi } from 'vitest';
import { platformCalls } from './platform-calls.ts';
import type { ScreenOpening } from './screen.ts';

const { api, upload, qv2In, tellUnfinished } = vi.hoisted(() => ({
  api: vi.fn(),
  qv2In: vi.fn(),
  upload: vi.fn(),
  tellUnfinished: vi.fn(),
}));
qv2In.mockReturnValue({ screen: { api, upload } });
vi.mock('../../shared/qv2.ts', () => ({ qv2In }));
vi.mock('../../controls/unfinished.ts', () => ({ tellUnfinished }));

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
  const changing = { loaves: 5 };
  void first.send(changing);
  void first.send(changing); // in sight, twice is what the owner wants
  expect(api).toHaveBeenCalledTimes(3);
  first.leave();
  changing.loaves = 4;
  void first.send({ loaves: 3 }); // a next step of its own
  expect(api).toHaveBeenCalledTimes(4);

  const next = open();
  const again = next.send({ loaves: 5 });
  void next.send({ loaves: 5 });
  expect(api).toHaveBeenCalledTimes(4);
  void next.send({ loaves: 5 }); // as many as were begun, and one more
  void next.send({ loaves: 4 });
  void open('garden').send({ loaves: 3 });
  expect(api).toHaveBeenCalledTimes(7);
  for (const [at, arrive] of arrivals.entries()) arrive(`order ${at}`);
  expect([await ordered, await again]).toEqual(['order 0', 'order 1']);
  void open().send({ loaves: 3 }); // another order by now
  expect(api).toHaveBeenCalledTimes(8);
  expect(qv2In.mock.calls).toEqual([['bakery'], ['bakery'], ['garden'], ['bakery']]);
});

test('a part that is left before its screen is one more visit, and the screen itself stays in sight', () => {
  api.mockReset().mockReturnValue(new Promise(() => {}));
  const screen = platformCalls({ business: 'bakery' } as ScreenOpening, new AbortController().signal);
  const first = new AbortController();
  void screen.callsOfPart(first.signal).api('POST', '/api/reminders', {});
  first.abort();
  void screen.callsOfPart(new AbortController().signal).api('POST', '/api/reminders', {});
  expect(api).toHaveBeenCalledTimes(1);
  void screen.api('POST', '/api/reminders', {});
  expect(api).toHaveBeenCalledTimes(2);
});

test('a change that fails once its part was left is told by the name of what it was about', async () => {
  api.mockReset().mockRejectedValue('no');
  const screen = platformCalls({ business: 'bakery' } as ScreenOpening, new AbortController().signal);
  const view = new AbortController();
  const place = { title: () => 'Wedding cake', why: (failure: unknown) => `Because: ${String(failure)}` };
  const { api: call } = screen.callsOfPart(view.signal, place);
  await call('POST', '/api/reminders').catch(() => {});
  expect(tellUnfinished).not.toHaveBeenCalled();
  const late = call('POST', '/api/reminders').catch(() => {});
  view.abort();
  await late;
  expect(tellUnfinished.mock.calls).toEqual([['Wedding cake', 'Because: no']]);
});

test('a file that was begun isn’t sent once more either, and is told from another one by what is in it', async () => {
  upload.mockReturnValue(new Promise(() => {}));
  const file = (text: string) => [
    { name: 'voice.webm', type: 'audio/webm', data: new TextEncoder().encode(text) },
  ];
  const visit = new AbortController();
  const open = (signal = new AbortController().signal) =>
    platformCalls({ business: 'bakery' } as ScreenOpening, signal);
  void open(visit.signal).upload('/api/voices', file('Good morning'), { name: 'Dana' });
  visit.abort();
  void open().upload('/api/voices', file('Good evening'), { name: 'Dana' });
  void open().upload('/api/voices', file('Good morning'), { name: 'Ben' });
  expect(upload).toHaveBeenCalledTimes(3);
  void open().upload('/api/voices', file('Good morning'), { name: 'Dana' });
  expect(upload).toHaveBeenCalledTimes(3);
});
