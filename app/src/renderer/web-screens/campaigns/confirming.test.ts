import { expect, test, vi } from 'vitest';
import { DAY_MS } from '../../../shared/durations.ts';
import { toLocalInput } from '../../../shared/zoned-time.ts';
import { speechOf } from '../runtime/speech.ts';
import { campaignFormDefaults, type CampaignForm } from './campaign-form.ts';
import { openConfirming } from './confirming.ts';

const speech = speechOf('en');
const inDays = (days: number) => toLocalInput(Date.now() + days * DAY_MS, 'UTC');
const tomorrow = inDays(1);
const text = (changes: Partial<CampaignForm> = {}): CampaignForm => ({
  ...campaignFormDefaults('sms', {}, { speech }),
  ...{ name: 'Bread', body_text: 'Fresh bread', audience_scope: 'all', send_window_timezone: 'UTC' },
  ...{ sms_options: { connection_id: 'sms', from_number: '+15554010000' } },
  ...{ send_strategy: 'scheduled', send_window_start_at: tomorrow },
  ...changes,
});
const refused = (said: string) => () => Promise.reject(Object.assign(new Error(said), { status: 409, said }));

/** Records in which order the owner is asked and the platform is called. */
function composer({
  says = true,
  isPlanned = false,
  platform = {} as Record<string, () => Promise<unknown>>,
}) {
  const steps: string[] = [];
  const sent = vi.fn();
  const call = async (name: string, ...given: unknown[]) => {
    steps.push(name);
    sent(...given);
    return platform[name]?.();
  };
  const confirm = openConfirming(
    {
      confirm: (...given) => call('send', ...given),
      planned: async () => ({}),
      reschedule: (...given) => call('change', ...given) as never,
    },
    isPlanned ? { id: 'send', updatedAt: 'noon' } : undefined,
  );
  const press = (form = text(), audience = { isLoading: false, error: '' }) =>
    confirm(
      form,
      { audience },
      {
        say: speech.say,
        isWantedNow: async () => (steps.push('ask'), says),
        onSending: () => void steps.push('lock'),
        isShown: async () => true,
        saveDraft: async () => (await call('save'), { id: 'draft', revision: 1 }),
      },
    );
  return { steps, sent, press, platform };
}

const isOver = { send_window_start_at: inDays(-1) };
test.each<
  [string, Parameters<typeof composer>[0] & { form?: Partial<CampaignForm> }, string, object | string]
>([
  ['is complete', {}, 'lock save send', 'confirmed'],
  ['lacks its text', { form: { body_text: '' } }, '', { step: 'message' }],
  ['has missed its time, and is wanted now', { form: isOver }, 'ask lock save send', 'confirmed'],
  ['has missed its time, and isn’t', { form: isOver, says: false }, 'ask', { problem: '', step: 'timing' }],
  ['can’t be stored', { platform: { save: refused('Full') } }, 'lock save', { problem: 'Full' }],
  ['is refused', { platform: { send: refused('No credit') } }, 'lock save send', { problem: 'No credit' }],
  ['was planned before', { isPlanned: true }, 'lock change', 'confirmed'],
  [
    'was planned before, and has changed elsewhere',
    { isPlanned: true, platform: { change: refused('Changed elsewhere') } },
    ...(['lock change', { problem: 'Changed elsewhere' }] as const),
  ],
])(
  'confirming a campaign that %s asks, saves and sends as expected',
  async (_, { form, ...given }, steps, outcome) => {
    const { press, ...seen } = composer(given);
    const told = await press(text(form));
    expect(seen.steps.join(' ')).toBe(steps);
    if (typeof outcome === 'string') expect(told).toBe(outcome);
    else expect(told).toMatchObject(outcome);
    if (given.isPlanned) expect(seen.sent).toHaveBeenCalledWith(expect.anything(), 'send', 'noon');
  },
);

test('a second click during a slow request sends nothing, and the next one finds out what a lost answer said', async () => {
  const { steps, press, platform } = composer({});
  let lose = () => {};
  platform.send = () => new Promise((_, fail) => (lose = () => fail(new Error('No answer came'))));
  const first = press();
  await expect.poll(() => steps.at(-1)).toBe('send');
  expect(await press()).toBeUndefined();
  lose();
  expect(await first).toEqual({ problem: 'No answer came' });

  platform.send = refused('This draft has already been published');
  expect(await press(text({ name: 'Cake' }))).toMatchObject({
    problem: expect.stringContaining('latest changes'),
  });
  expect(await press()).toBe('confirmed');
});
