import { expect, test, vi } from 'vitest';
import { askAboutWork, mayDropWork, mayRebuildScreens, type AtStake } from '../../shared/unsaved-work.ts';
import type { ScreenContext } from './context.ts';
import { lifeOf } from './life.ts';
import { rememberedAnswers } from './remembered-answers.ts';
import { uncopiedSecrets, guardNewSecret } from './secret-panel.ts';

function visit() {
  const leaving = new AbortController();
  const { signal } = leaving;
  const whose = { owner: 'dana', business: 'bakery', name: 'api_keys' } as const;
  const ctx = { title: () => 'API keys', ...lifeOf(signal), ...rememberedAnswers(whose, signal) };
  const shown: string[] = [];
  const secrets = uncopiedSecrets(ctx as unknown as ScreenContext, '', (secret) => void shown.push(secret));
  return { ...secrets, shown, leave: () => leaving.abort() };
}

test('a secret that was told once is asked about at the end of the window until the owner has it', async () => {
  const asked = vi.fn(async ({ uncopied }: AtStake) => !uncopied.length);
  askAboutWork(asked);
  const first = visit();
  first.add('key of the till', { name: 'Till' });
  first.add('old secret', { name: 'Orders', of: 'orders' });
  first.leave();
  first.add('new secret', { name: 'Orders', of: 'orders' }); // the answer to the request for this secret was slow
  expect([await mayDropWork(), await mayRebuildScreens()]).toEqual([false, true]);
  expect(asked.mock.lastCall![0].uncopied).toEqual(['API keys · Till', 'API keys · Orders']);

  const next = visit();
  await vi.waitFor(() => expect(next.shown).toEqual(['key of the till', 'new secret']));
  for (const secret of next.shown) next.release(secret);
  expect(await mayDropWork()).toBe(true);
  expect(asked).toHaveBeenCalledTimes(1);
});

test('codes that the owner has selected and copied are theirs; Ctrl+C on nothing, or on a part, saves none', async () => {
  askAboutWork(async ({ uncopied }) => !uncopied.length);
  const { add, releaseSelected } = visit();
  const codes = '47693-2b028\nc85f7-69446';
  add(codes, { name: 'Two-step sign-in' });
  for (const [selected, isTheirs] of [
    ['', false],
    ['47693-2b028', false],
    ['Save these codes\n47693-2b028\r\nc85f7-69446\n', true],
  ] as const) {
    vi.stubGlobal('getSelection', () => selected);
    releaseSelected(codes);
    expect(await mayDropWork()).toBe(isTheirs);
  }
});

test('a secret that is being made is asked about, until it has come or was refused', async () => {
  const asked = vi.fn(async (_: AtStake) => false);
  askAboutWork(asked);
  let refuse = () => {};
  const made = guardNewSecret({ title: () => 'Outreach' }, () => new Promise((_, no) => (refuse = no)));
  expect(await mayDropWork()).toBe(false);
  expect(asked.mock.lastCall![0].coming).toEqual(['Outreach']);
  refuse();
  await made.catch(() => {});
  expect(await mayDropWork()).toBe(true);
});
