import { expect, test } from 'vitest';
import { readTemplate } from '../messages/templates.ts';
import { speechOf } from '../runtime/speech.ts';
import { campaignFormDefaults, campaignSavePayload, draftForm, type CampaignForm } from './campaign-form.ts';
import { checkComposerStep, firstStep, stepsOf, whatIsMissing } from './steps.ts';

const speech = speechOf('en');
const begin = (channel: string, seed = {}, isEditing = false) =>
  campaignFormDefaults(channel, seed, { speech, isEditing });

test('a new campaign’s form is filled from the send or draft that it is based on', () => {
  const seed = {
    ...{ id: 'send-1', list_id: 'L', filters: { list_ids: ['other'], tags_any: ['vip'] }, subject: null },
    ...{ sender_phone_number_id: 'n1', send_window_start_at: '2026-07-01T16:30:00' },
    send_window_timezone: 'America/New_York',
  };
  expect(begin('carrier pigeon', seed, true)).toMatchObject({
    ...{
      channel: 'whatsapp_template',
      audience_scope: 'lists',
      list_ids: ['L'],
      filters: { tags_any: ['vip'] },
    },
    ...{ sender_phone_number_ids: ['n1'], send_window_start_at: '2026-07-01T12:30', subject: '' },
  });
  // a campaign that begins like another one doesn't take over its planned time
  expect(begin('sms', seed)).toMatchObject({ channel: 'sms', send_window_start_at: '' });
  expect([begin('email'), begin('email', { id: 'x' }), begin('email', {}, true)]).toMatchObject([
    { audience_scope: 'lists', list_ids: [] },
    { audience_scope: 'all' },
    { audience_scope: 'all' },
  ]);
  expect(draftForm({ channel: '', new_message: 'a text', list_ids: 5 }, speech)).toMatchObject({
    ...{ channel: '', new_message: 'a text', list_ids: [] },
  });
});

test('the request holds recipients and times, but no fields that only the form needs', () => {
  const form = {
    ...begin('whatsapp_template', { sender_phone_number_ids: ['a', 'b'] }),
    ...{
      audience_scope: 'all' as const,
      list_ids: ['L'],
      filters: { search: 'dana' },
      message_source: 'existing',
    },
    ...{
      reference_at: '2026-01-01T10:00',
      sequence_steps: [{ timing: 'relative' as const, offset_unit: 60 }],
    },
  };
  const sent = campaignSavePayload(form);
  expect(sent).toMatchObject({
    filters: { search: 'dana', status: 'active', channel: 'whatsapp_template' },
    ...{ sender_phone_number_id: 'a', sender_waba_id: '', reference_at: '', sequence_steps: [] },
  });
  expect(sent.filters).not.toHaveProperty('list_ids');
  expect(Object.keys(form).filter((key) => !Object.hasOwn(sent, key))).toEqual([
    ...['channel', 'list_ids', 'audience_scope', 'message_source'],
  ]);
  const series = campaignSavePayload({ ...form, send_strategy: 'sequence', audience_scope: 'lists' });
  expect(series.filters).toHaveProperty('list_ids', ['L']);
  expect(series.sequence_steps).toEqual([
    { name: '', timing: 'relative', send_at: '', offset_minutes: 0, content: {} },
  ]);
});

const mail = { subject: 'Hi', body_html: '<p>x', audience_scope: 'all', send_strategy: 'immediate' } as const;
const whatsApp = { channel: 'whatsapp_template', sender_phone_number_ids: ['a'], template_name: 'news' };
const trial = { sample_percent: 20, wait_hours: 4, metric: 'click' } as const;
const greeting = readTemplate({ name: 'news', language: 'en', status: 'APPROVED', body_text: 'Hi {{1}}' });

test.each<[string, Partial<CampaignForm>, problem?: string, step?: string, around?: object]>([
  ['a whole mail', mail],
  ['no channel', { ...mail, channel: '' }, 'Choose WhatsApp, email or SMS.', 'delivery'],
  ['WhatsApp without a number', { channel: 'whatsapp_template' }, 'Choose a sender in Delivery.', 'delivery'],
  ['a name of blanks', { ...mail, name: ' ' }, 'Give this campaign a name.', 'message'],
  ['a mail without text', { ...mail, body_html: '' }, 'Add the subject and message.', 'message'],
  [
    'a second version without a subject',
    { ...mail, email_options: { experiment: { ...trial, variant_b: { body_html: 'Hi' } } } },
    ...(['Version B needs a subject and a message.', 'message'] as const),
  ],
  [
    'a template whose value nobody filled in',
    { ...mail, ...whatsApp, template_params: [] },
    ...(['Fill in every personalized value.', 'message', { templates: [greeting] }] as const),
  ],
  [
    'no list',
    { ...mail, audience_scope: 'lists' },
    ...(['Select at least one list, or choose all contacts.', 'audience'] as const),
  ],
  [
    'an agent that isn’t chosen',
    { ...mail, ...whatsApp, reply_mode: 'agent' },
    ...(['Choose the agent that will reply.', 'reply'] as const),
  ],
  [
    'a flow that is still being edited',
    { ...mail, ...whatsApp, reply_mode: 'workflow', reply_workflow_id: 'f' },
    'Your changes to the conversation flow aren’t saved. Save them in the flow editor first.',
    ...(['reply', { isFlowEdited: true }] as const),
  ],
  ['no date', { ...mail, send_strategy: 'scheduled' }, 'Choose a send date and time.', 'timing'],
  [
    'an audience that isn’t counted yet',
    mail,
    ...(['Wait for the audience check before saving.', undefined] as const),
    { audience: { isLoading: true, error: '' } },
  ],
])(
  '%s: the first problem is reported, with the step where it can be fixed',
  (_, fields, problem, step, around) => {
    const form = { ...begin('email'), ...fields };
    const counted = { isLoading: false, error: '' };
    const missing = whatIsMissing(form, { audience: counted, ...around }, speech);
    expect(missing ?? {}).toEqual(problem ? { problem, ...(step && { step }) } : {});
  },
);

test('only WhatsApp has a step for replies, and a planned send needs a date', () => {
  const mail = begin('email');
  expect(stepsOf(mail)).toHaveLength(5);
  expect(stepsOf({ ...mail, channel: '' })).toContain('reply');
  expect([firstStep({ ...mail, channel: '' }), firstStep(mail, 'email')]).toEqual(['delivery', 'message']);
  const now = { ...mail, send_strategy: 'immediate' };
  expect([checkComposerStep('timing', now, speech), checkComposerStep('timing', now, speech, true)]).toEqual([
    undefined,
    'Choose a date for this existing send. Create a new campaign for a sequence.',
  ]);
  const mistyped = { ...mail, send_strategy: 'scheduled', send_window_start_at: '202607-12-28T18:00' };
  expect(checkComposerStep('timing', mistyped, speech)).toBe('Choose a send date and time.');
});
