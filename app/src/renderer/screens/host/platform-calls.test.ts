import { expect, test, vi } from 'vitest';
import { platformCalls } from './platform-calls.ts';
import type { ScreenOpening } from './screen.ts';

const { api, leaveVisit, qv2OfVisit, reportLateFailure } = vi.hoisted(() => ({
  api: vi.fn(),
  leaveVisit: vi.fn(),
  qv2OfVisit: vi.fn(),
  reportLateFailure: vi.fn(),
}));
qv2OfVisit.mockReturnValue({ screen: { api } });
vi.mock('../../shared/qv2.ts', () => ({ qv2: { leaveVisit }, qv2OfVisit }));
vi.mock('../../controls/late-failures.ts', () => ({ reportLateFailure }));

test('a change that fails after its view was left is reported with the view’s title', async () => {
  api.mockRejectedValue('no');
  const screen = platformCalls({ business: 'bakery' } as ScreenOpening, new AbortController().signal);
  const view = new AbortController();
  const place = { title: () => 'Wedding cake', why: (failure: unknown) => `Because: ${String(failure)}` };
  const { api: call } = screen.callsOfPart(view.signal, place);
  await call('POST', '/api/reminders').catch(() => {});
  expect(reportLateFailure).not.toHaveBeenCalled();
  const late = call('POST', '/api/reminders').catch(() => {});
  view.abort();
  await late;
  expect(reportLateFailure.mock.calls).toEqual([['Wedding cake', 'Because: no', 'no']]);

  const [ofScreen, ofPart] = qv2OfVisit.mock.calls.map(([, visit]) => visit);
  expect(ofScreen).not.toBe(ofPart);
  expect(leaveVisit.mock.calls).toEqual([[ofPart]]);
});
