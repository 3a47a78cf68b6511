import { expect, test, vi } from 'vitest';
import { openedContract } from './opened-contract.ts';
import type { Contract } from './records.ts';
import type { ShellState } from './shell-state.ts';

vi.mock(import('../../controls/toast.ts'), () => ({ toast: vi.fn() }));

const contract = (status: string) =>
  ({
    id: 'c1',
    workspace_id: 'w1',
    status,
    signatures: {},
    spec: {
      recipients: [
        { id: 'dana', role: 'signer' },
        { id: 'noa', role: 'cc' },
      ],
    },
  }) as unknown as Contract;

function open(send: () => Promise<unknown>, now: string) {
  const state = {
    wid: 'w1',
    workspaces: [],
    shareLinks: new Map(),
    sendConfirm: true,
  } as unknown as ShellState;
  const api = {
    send: vi.fn(send) as never,
    contract: vi.fn(async () => contract(now)),
    signingLink: vi.fn(async () => 'https://sign.test/new'),
  };
  const newest = () => {
    let last = {};
    return () => {
      const own = (last = {});
      return () => own === last;
    };
  };
  const ctx = { alive: true, newest };
  const fail = vi.fn();
  const parts = { ctx, api, state, draw: vi.fn(), fail, canSend: () => true, endSelection: vi.fn() };
  return { state, api, fail, shown: openedContract(parts) };
}
const failure = (status: number, code = 'x') => Object.assign(new Error(code), { status });

test.each<[string, () => Promise<unknown>, string, { isSent: boolean; links: number }]>([
  [
    'answered',
    async () => ({ workspace_id: 'w1', links: { dana: 'https://sign.test/1' } }),
    'sent',
    { isSent: true, links: 0 },
  ],
  ['unanswered, and sent', () => Promise.reject(failure(0)), 'sent', { isSent: true, links: 1 }],
  ['unanswered, and still a draft', () => Promise.reject(failure(502)), 'draft', { isSent: false, links: 0 }],
  ['refused', () => Promise.reject(failure(409)), 'sent', { isSent: false, links: 0 }],
  [
    'refused because it has left before',
    () => Promise.reject(failure(409, 'draft_changed_reload')),
    'sent',
    { isSent: true, links: 1 },
  ],
])('sending a contract when the request is %s', async (_, send, now, { isSent, links }) => {
  const { state, api, fail, shown } = open(send, now);
  const whenSent = vi.fn();
  await shown.send({ id: 'c1', revision: 1 }, 30, 3, whenSent);
  expect([whenSent.mock.calls.length, fail.mock.calls.length, state.detail?.id]).toEqual(
    isSent ? [1, 0, 'c1'] : [0, 1, undefined],
  );
  // a known link isn't requested again, and a recipient who only gets a copy has no link
  expect(api.signingLink).toHaveBeenCalledTimes(links);
  if (isSent) expect(shown.linkOf('c1', 'dana')).toMatch('https://sign.test/');
});

test('what the owner has opened while a contract was being sent stays open', async () => {
  let answer = () => {};
  const sent = new Promise<object>((resolve) => (answer = () => resolve({ workspace_id: 'w1', links: {} })));
  const { state, shown } = open(() => sent, 'sent');
  const sending = shown.send({ id: 'c1', revision: 1 }, 30, 3);
  shown.close();
  answer();
  await sending;
  expect(state.detail).toBeUndefined();
});

test('a contract that is still loading when the owner leaves isn’t shown afterwards', async () => {
  const { state, shown } = open(async () => ({}), 'sent');
  const opening = shown.openDetail('c1');
  shown.close();
  await opening;
  expect(state.detail).toBeUndefined();
});
