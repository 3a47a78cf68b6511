import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  practiceAccounts,
  startPracticePlatform,
  type PracticePlatform,
} from '../../../../../practice-platform/index.ts';
import { toLocalInput } from '../../../shared/zoned-time.ts';
import { asRecord } from '../../screens/host/index.ts';
import { IN_WORDS } from '../../words/relative-time.ts';
import { withPastTimesNow, departureOf } from '../messages/departure-times.ts';
import type { Request } from '../messages/request.ts';
import { formatInZone } from '../messages/send-times.ts';
import { speechOf } from '../runtime/speech.ts';
import { campaignFormDefaults, campaignSavePayload, isSaved, type CampaignForm } from './campaign-form.ts';
import { openReplanning } from './publishing.ts';
import { sentMethod } from '../../../shared/records/screen.ts';
import { campaignApi } from './requests.ts';
import { checkComposerStep } from './steps.ts';
import { leavingSummary, senderSummary } from './summaries.ts';

const speech = speechOf('en');
const zone = 'Asia/Tokyo';
const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];
const inDays = (days: number, hours = 0) =>
  toLocalInput(Math.floor(Date.now() / HOUR) * HOUR + days * DAY + hours * HOUR, zone);

let platform: PracticePlatform;
let request: Request;
beforeAll(async () => {
  platform = await startPracticePlatform();
  const cookie = `qve2_session=${platform.sessionToken(practiceAccounts[0]!.email)}`;
  request = async (path, { method = 'GET', body } = {}) => {
    const headers = { cookie, 'content-type': 'application/json' };
    const answer = await fetch(platform.address + path, {
      method: sentMethod(method),
      headers,
      body: body && JSON.stringify(body),
    });
    if (!answer.ok)
      throw Object.assign(new Error(`${path} answered ${answer.status}: ${await answer.text()}`), {
        status: answer.status,
      });
    return answer.json();
  };
});
afterAll(() => platform.stop());

const begin = (timing: Partial<CampaignForm>): CampaignForm => ({
  ...campaignFormDefaults('sms', {}, { speech }),
  ...{ audience_scope: 'all', send_window_timezone: zone, body_text: 'Fresh bread' },
  ...{ sms_options: { connection_id: 'sms-bakery', from_number: '+15554010000' } },
  ...timing,
});
const step = (given: object) => ({
  timing: 'absolute' as const,
  send_at: '',
  offset_minutes: 60,
  content: {},
  ...given,
});

// the hours until the first and the last message go out, as the review tells them
test.each<[string, Partial<CampaignForm>, first: number, last: number, missed?: number]>([
  ['now, after a date was typed', { send_strategy: 'immediate', send_window_start_at: inDays(8) }, 0, 0],
  ['at its time', { send_strategy: 'scheduled', send_window_start_at: inDays(8) }, 192, 192],
  ['at a time that has passed', { send_strategy: 'scheduled', send_window_start_at: inDays(-1) }, 0, 0, 1],
  ['over hours', { send_strategy: 'spread', spread_hours: '5' }, 0, 5],
  [
    'over hours from a date on',
    { send_strategy: 'spread', spread_hours: '5', send_window_start_at: inDays(8) },
    ...([192, 197] as const),
  ],
  [
    'within a window',
    { send_strategy: 'window', send_window_start_at: inDays(1), send_window_end_at: inDays(2) },
    ...([24, 48] as const),
  ],
  [
    'three days before an event tomorrow, and an hour after it',
    {
      ...{ send_strategy: 'sequence', reference_at: inDays(1) },
      sequence_steps: [
        step({ timing: 'relative', offset_minutes: -3 * 1440 }),
        step({ timing: 'relative', offset_minutes: 60 }),
      ],
    },
    ...([0, 25, 1] as const),
  ],
])(
  'a campaign sent %s has the recipients and times that the review showed',
  async (name, timing, first, last, missed = 0) => {
    const api = campaignApi(request);
    const form = { ...begin(timing), name };
    expect(checkComposerStep('timing', form, speech)).toBeUndefined();
    const said = departureOf(campaignSavePayload(form))!;
    const told = leavingSummary(form, speech).split('\n');
    expect([told[0]!.includes('right after you confirm'), said.missed.length]).toEqual([!first, missed]);
    const { people } = await api.countAudience(form);

    const id = `acd_${crypto.randomUUID().replaceAll('-', '')}`;
    await api.confirm(withPastTimesNow(form), await api.drafts.put({ id, revision: 0, form }));
    const made = (await platform.area('audience'))
      .composedCampaigns()
      .filter((one) => one.name.startsWith(name));
    const times = made.flatMap(({ starts, ends }) => [starts, ends || starts]);
    for (const [at, received, hours] of [
      [said.first, Math.min(...times), first],
      [said.last, Math.max(...times), last],
    ] as const) {
      expect(Math.abs(received - at)).toBeLessThan(2 * MINUTE);
      expect(Math.abs(at - Date.now() - hours * HOUR)).toBeLessThanOrEqual(HOUR);
    }
    expect(made.map(({ recipients }) => recipients)).toEqual(made.map(() => people));
    if (!first) return; // for a campaign sent at once, the times depend on the minute of its review, which may be over
    const clockOf = (at: number) =>
      `${formatInZone(new Date(at).toISOString(), zone, 'en', IN_WORDS)} · ${zone}`;
    expect(told[0]).toContain(clockOf(Math.min(...times)));
    if (last > first) expect(told[1]).toContain(clockOf(Math.max(...times)));
  },
);

test.each<[string, Partial<CampaignForm>, from: string]>([
  ['An SMS', {}, '+15554010000'],
  [
    'A mail',
    { channel: 'email', app_id: 'app-orders', subject: 'Fresh bread', body_html: '<p>Today</p>' },
    'orders@bakery.example',
  ],
])('%s is sent by the sender that the review showed', async (name, fields, from) => {
  const api = campaignApi(request);
  const form = { ...begin({ send_strategy: 'immediate', ...fields }), name };
  expect(senderSummary(form, (await api.writing.emailSenders()).senders, speech)).toContain(from);
  const id = `acd_${crypto.randomUUID().replaceAll('-', '')}`;
  await api.confirm(form, await api.drafts.put({ id, revision: 0, form }));
  const made = (await platform.area('audience')).composedCampaigns().find((one) => one.name === name);
  expect(made?.from).toBe(from);
});

test.each<[string, Partial<CampaignForm>]>([
  ['A text', { send_strategy: 'scheduled', send_window_start_at: inDays(3) }],
  [
    'A mail in a window',
    {
      ...{ channel: 'email', app_id: 'app-orders', subject: 'Fresh bread', body_html: '<p>Today</p>' },
      ...{ send_strategy: 'window', send_window_start_at: inDays(3), send_window_end_at: inDays(4) },
    },
  ],
])('%s whose new time was saved, but not answered, is recognized as saved', async (name, fields) => {
  const api = campaignApi(request);
  const id = `acd_${crypto.randomUUID().replaceAll('-', '')}`;
  const first = { ...begin(fields), name: `${name}, planned` };
  const answer = await api.confirm(first, await api.drafts.put({ id, revision: 0, form: first }));
  const made = asRecord(asRecord(answer).campaign).id as string;
  const read = () => api.planned(made);
  const before = await read();
  const form = campaignFormDefaults(first.channel, before, { speech, isEditing: true });
  const changed = { ...form, send_window_start_at: inDays(3, 2) };
  expect([isSaved(before, form), isSaved(before, changed)]).toEqual([true, false]);
  let isLost = true;
  const reschedule: typeof api.reschedule = async (...given) => {
    const saved = await api.reschedule(...given);
    if (isLost) throw new Error('No answer came');
    return saved;
  };
  const replan = openReplanning({ ...api, reschedule }, { id: made, updatedAt: String(before.updated_at) });
  await expect(replan(changed)).rejects.toThrow('No answer came');
  expect(isSaved(await read(), changed)).toBe(true);
  await replan(changed); // the owner's own change, whose answer was lost, is no conflict
  const [later, last] = ['later', 'last'].map((when) => ({ ...changed, name: `${name}, ${when}` }));
  await expect(replan(later!)).rejects.toThrow('No answer came');
  isLost = false;
  await replan(last!);
  expect(isSaved(await read(), last!)).toBe(true);
  await expect(replan(changed)).rejects.toThrow('changed elsewhere');
});
