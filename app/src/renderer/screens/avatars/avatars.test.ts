import { expect, test, vi } from 'vitest';
import { casesCsv, casesShown, localDateTime, readReport, utcTime } from './cases/cases.ts';
import { passes, readPage, stepsOf } from './activity/transcript.ts';
import { changedFields, cleaned, fieldTab, rebased } from './config.ts';
import { interactionIssue } from './editor/interaction-rules.ts';
import { liveBlock, type LiveFacts } from './editor/live.ts';
import { starter } from './editor/starters.ts';
import { componentCode, embedCode, playerSize } from './embed/snippet.ts';
import { customization, widgetWords } from './embed/widget-words.ts';
import { chipLabel, formatCents, type Balance } from './minutes/balance.ts';
import { merged } from './pages.ts';
import { nextCheck, voiceState } from './voice/preparation.ts';
import { noRecording, recordingIssue, withChange } from './voice/recording.ts';
import { codeOf, errorWords } from './words.ts';

test('the saved version replaces the draft, except for what the owner has changed since', () => {
  const base = { name: 'Maya', theme: { odd: [1] }, greeting: '' };
  const saved = { name: 'Maya', theme: { odd: [1] }, greeting: '', voice_id: 'v1' };
  expect(JSON.stringify(rebased(base, base, saved))).toBe(JSON.stringify(saved));
  expect(rebased({ ...base, greeting: 'Hi' }, base, saved)).toEqual({ ...saved, greeting: 'Hi' });
  expect(changedFields({ b: 1, a: 2 }, { b: 1, c: 3 })).toEqual(['a', 'c']);
  const lists = cleaned({
    allowed_origins: [' https://a.example ', ''],
    interaction: { image_domains: ['', 'b '] },
  });
  expect(lists).toEqual({ allowed_origins: ['https://a.example'], interaction: { image_domains: ['b'] } });
});

test('a field lies on its tab, by the first part of its name', () => {
  const tabs = ['face_id', 'experience.height', 'interaction.capture_fields.0.label', 'engine', 'name.first'];
  expect(tabs.map(fieldTab)).toEqual(['appearance', 'experience', 'interactions', undefined, undefined]);
});

test.each([
  ['stale_revision [qv:409:]', 409, 'stale_revision'],
  ['PUT /api/avatars/a -> 422 [qv:422:]', 422, 'validation_error'],
  ['GET /api/avatars -> 500 [qv:500:]', 500, 'GET /api/avatars -> 500'],
])('the code of "%s"', (message, status, code) => {
  expect(codeOf(Object.assign(new Error(message), { status }))).toBe(code);
});

test('an error code is shown as its sentence, an unknown one as the reason if that helps, else as a plain failure', () => {
  expect(errorWords('face_required')).toBe('Choose a face.');
  expect(errorWords('fetch failed', new Error('fetch failed'))).toContain('internet');
  expect(errorWords('toString')).toBe(errorWords('error'));
});

const canvas = (kind: string, more: object) => ({ canvas_enabled: true, canvas_components: [kind], ...more });
const images = (name: string) => canvas('image', { image_domains: [name] });
const booking = (scheduling_url: string) => canvas('scheduling_embed', { scheduling_url });

test.each<[block: object, field: string | undefined]>([
  [{ canvas_components: [], capture_fields: [] }, undefined],
  [{ canvas_enabled: true, canvas_components: [] }, 'canvas_components'],
  ...[' ', 'shop.local', 'shop', '10.0.0.1', '-a.example.com', `${'a'.repeat(64)}.com`].map(
    (name): [object, string] => [images(name), 'image_domains'],
  ),
  [images('Images.example.com'), undefined],
  ...[
    'http://calendly.com/me',
    'https://calendly.com:443/me',
    'https://me@calendly.com/',
    'https://notcalendly.com/me',
  ].map((link): [object, string] => [booking(link), 'scheduling_url']),
  [booking('https://team.calendly.com/me'), undefined],
  [{ capture_enabled: true }, 'capture_fields'],
  [{ capture_enabled: true, capture_fields: [{ label: 'A' }, { label: '  ' }] }, 'capture_fields.1.label'],
])('forms and actions %o', (block, field) => {
  expect(interactionIssue(block)?.field).toBe(field && `interaction.${field}`);
});

test('the live test names the first thing that keeps it from starting', () => {
  const ready: LiveFacts = {
    isRivedo: false,
    isConnected: true,
    status: 'active',
    hasDeployment: true,
    isChanged: false,
    isOriginBlocked: false,
  };
  const said = (facts: Partial<LiveFacts>) => liveBlock({ ...ready, ...facts })?.split('.')[1];
  expect(said({})).toBeUndefined();
  expect(said({ isOriginBlocked: true })).toBe('liveOriginBlocked');
  expect(said({ isOriginBlocked: true, isChanged: true })).toBe('liveUnpublished');
  expect(said({ hasDeployment: false })).toBe('liveNeedsActivation');
  expect(said({ status: 'inactive', isChanged: true })).toBe('livePaused');
  expect(said({ isRivedo: true, hasDeployment: false, isOriginBlocked: true })).toBeUndefined();
});

test('a starter speaks the avatar’s language; its instructions are Hebrew or English', () => {
  expect(starter('support', 'he')).toMatchObject({ name: 'שירות לקוחות', instructions: /^יש/ as never });
  const french = starter('sales', 'fr');
  expect([french.name, french.instructions]).toEqual([
    'Premier conseil',
    starter('sales', 'en').instructions,
  ]);
});

test('the owner’s texts can’t break out of the embedded code', () => {
  const start_label = `</script><b>"Talk" & 'go'\u2028`;
  const code = embedCode(
    { deploymentId: 'd_1', language: 'he-IL', experience: { start_label, aspect_ratio: '9:16' } },
    'https://packages.example/player.js',
  );
  expect(code.match(/<\/script/g)).toHaveLength(1);
  expect(code).toContain('dir="rtl"');
  expect(code).toContain('max-width:315px');
  expect(code).not.toContain('\u2028"');
  expect([embedCode({ deploymentId: 'a b' }, ''), embedCode({ deploymentId: 'a'.repeat(101) }, '')]).toEqual([
    '',
    '',
  ]);
  expect(
    componentCode({ deploymentId: 'd', experience: { end_title: '</a>' }, poster: 'http://a.example/' }),
  ).toBe(
    `import TalkingAvatar from '@/components/TalkingAvatar';\n\n<TalkingAvatar deploymentId="d" language="en" experience={{"end_title":"\\u003c/a>"}} />`,
  );
  const sizes = [undefined, { height: 200 }, { height: 5000 }, { aspect_ratio: '4:3' }].map(playerSize);
  expect(sizes.map(({ height, width }) => [height, width])).toEqual([
    [560, 996],
    [320, 569],
    [1000, 1778],
    [560, 747],
  ]);
});

test('an empty setting shows the default text in the avatar’s language', () => {
  const words = widgetWords('ar');
  expect(customization(words)).toBe(words);
  expect(customization(words, { start_label: 'Go', end_title: '', enable_captions: false })).toMatchObject({
    preview: { btn_title: 'Go', title: words.preview.title },
    haircheck: { join_button: 'Go', permission_denied_title: words.haircheck.permission_denied_title },
    after_call: words.after_call,
    conversation: { enable_chat: true, enable_closed_captions: false },
    show_haircheck: true,
    style: { mode: 'system', style: 'basic' },
  });
});

test('another file, name or part makes a new request, and the consent holds for one file only', () => {
  const file = new File(['a'], 'a.wav');
  const first = withChange(noRecording, { file });
  const agreed = withChange(first, { hasConsent: true, duration: 240 });
  expect(agreed.requestId).toBe(first.requestId);
  const named = withChange(agreed, { name: 'Dana' });
  expect(named.requestId).not.toBe(agreed.requestId);
  expect(recordingIssue(named)).toBe('voice_invalid_selection');
  const part = (start: number, end: number) => recordingIssue(withChange(named, { segment: { start, end } }));
  expect([part(0, 60), part(0.1, 10.1), part(0, 180), part(0, 9.9), part(0, 180.1), part(200, 241)]).toEqual([
    '',
    '',
    '',
    ...Array(3).fill('voice_invalid_selection'),
  ]);
  expect(withChange(named, { file: new File(['b'], 'b.wav') })).toMatchObject({
    hasConsent: false,
    duration: 0,
  });
});

test('a voice is asked about more and more seldom, for ten minutes', () => {
  expect([1, 2, 3, 4, 9].map((checks) => nextCheck(checks, 0))).toEqual([
    5000, 10_000, 20_000, 30_000, 30_000,
  ]);
  expect(nextCheck(20, 600_000)).toBeUndefined();
  expect(['completed', 'error', 'queued', 'constructor'].map(voiceState)).toEqual([
    'ready',
    'failed',
    'pending',
    'unavailable',
  ]);
});

test('an entry that is read again keeps its place in the list and gets its new values', () => {
  const listed = merged(
    [
      { id: 'a', n: 1 },
      { id: 'b', n: 1 },
    ],
    [
      { id: 'a', n: 2 },
      { id: 'c', n: 1 },
    ],
  );
  expect(listed.map(({ id, n }) => id + n)).toEqual(['a2', 'b1', 'c1']);
});

test('minutes and prices', () => {
  const balance = (publicSeconds: number, trialSeconds: number) =>
    ({ publicSeconds, trialSeconds }) as Balance;
  expect(chipLabel(balance(59, 600))).toBe('0 min left');
  expect(chipLabel(balance(0, 600))).toBe('10 trial min left');
  expect([formatCents(1000, 'usd'), formatCents(1050, 'eur'), formatCents(29, 'no currency')]).toEqual([
    '$10',
    '€10.50',
    '$0.29',
  ]);
});

const report = readReport({
  cases: [
    {
      conversation_id: 'one',
      latest_at: '2026-05-01T10:00:00',
      summary: '=1+1',
      captures: [
        {
          data: { name: 'Noa "N" לוי', run_id: 'secret', guests: { adults: 4, vegan: true } },
          fields: { name: 'Name' },
        },
      ],
      failures: 1,
      review: { status: 'closed', follow_up_at: '2026-05-01T09:00:00', revision: 1 },
    },
    {
      conversation_id: 'two',
      captures: [{ data: { name: ' -5' }, fields: { name: 'Name' } }],
      contact: {},
      review: { status: 'new', note: 'Data & more', follow_up_at: '2026-05-01T09:00:00', revision: 1 },
    },
  ],
});

test('a search reads what the owner reads', () => {
  const found = (query: string) => casesShown(report.cases, query, 'all').map(({ id }) => id);
  expect([found('data'), found('noa "n"'), found('yes'), found('secret'), found('')]).toEqual([
    ['two'],
    ['one'],
    ['one'],
    [],
    ['one', 'two'],
  ]);
  const now = Date.parse('2026-05-01T09:00:30Z');
  const ids = (filter: 'overdue' | 'needsAttention' | 'withContact') =>
    casesShown(report.cases, '', filter, now).map(({ id }) => id);
  expect([ids('overdue'), ids('needsAttention'), ids('withContact')]).toEqual([['two'], [], ['two']]);
});

test('an exported file keeps its Hebrew and starts no formula', async () => {
  const bytes = Buffer.from(await casesCsv(report.cases).arrayBuffer());
  expect(bytes.subarray(0, 3).toString('hex')).toBe('efbbbf');
  const [head, first, second] = bytes.toString().split('\r\n');
  expect(head).toMatch(/"Name","guests"$/);
  expect(first).toContain('"Closed","","2026-05-01T09:00:00","\'=1+1","Noa ""N"" לוי","');
  expect(second).toContain('"\' -5"');
});

test.each(['America/New_York', 'Asia/Tokyo'])('a follow-up reads the same after saving in %s', (zone) => {
  vi.stubEnv('TZ', zone);
  const local = '2026-07-01T09:30';
  expect(localDateTime(utcTime(local))).toBe(local);
  expect(localDateTime(utcTime(local).replace(/\.000Z$/, ''))).toBe(local);
  const day = { status: 'all', from: '2026-07-01', to: '2026-07-01' };
  const at = (time: string) => passes({ id: '', status: 'ended', createdAt: utcTime(time) }, day);
  expect(['2026-06-30T23:59', '2026-07-01T00:00', '2026-07-01T23:59', '2026-07-02T00:00'].map(at)).toEqual([
    false,
    true,
    true,
    false,
  ]);
  vi.unstubAllEnvs();
});

test('the next page of conversations lies ahead, and a log of actions is whole or missing', () => {
  const nextAfter = (page: number, next_page: unknown) =>
    readPage({ conversations: [], next_page }, page).nextPage;
  expect([
    nextAfter(1, 2),
    nextAfter(2, 2),
    nextAfter(1, '3'),
    nextAfter(1, 1.5),
    nextAfter(1, null),
  ]).toEqual([2, 0, 3, 0, 0]);
  const actions = [{ kind: 'tool', status: 'failed' }];
  expect([
    stepsOf({ actions, actions_status: 'partial' }),
    stepsOf({ actions, actions_status: 'complete' }),
  ]).toEqual([undefined, [{ kind: 'tool', status: 'failed', timestamp: '' }]]);
});
