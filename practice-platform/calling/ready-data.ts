// The first owner's campaigns: one in every state, and one that has called a thousand people.
import { DAY_MS, HOUR_MS } from '../../app/src/shared/durations.ts';
import { timeAt } from '../server/routes.ts';
import { ENDINGS } from './dialler.ts';
import {
  callNobodyElse,
  type Calling,
  type Campaign,
  type Config,
  type Contact,
  type Rehearsal,
} from './records.ts';
import { FORBIDDEN } from './sample-lists.ts';

export const noCalling = (): Calling => ({ campaigns: [], doNotCall: [] });

const CALLER = '+12125550142';
const AREAS = [212, 646, 718, 917, 347, 415, 312, 305, 702, 206];
const FIRST_NAMES = ['Emma', 'Liam', 'נועה', 'Sofia', 'Noah', 'יוסי', 'Ava', 'Lucas', 'תמר', 'Grace', 'Omar'];
const LAST_NAMES = [
  'Clarke',
  'Ortiz',
  'כהן',
  'Rossi',
  'Kim',
  'מזרחי',
  'Brooks',
  'Meyer',
  'אברהם',
  'Lee',
  'Haddad',
  'Novak',
  'Quinn',
];

const configOf = (changes: Partial<Config>): Config => ({
  name: '',
  purpose: 'informational',
  language: 'en',
  agent: {
    ...{ kind: 'dynamic', profile_id: '', business_name: 'Olive Street Bakery', agent_name: 'Noa', goal: '' },
    ...{ knowledge: 'We bake every day but Saturday. Orders are ready from 7:00.', style: 'Warm, brief' },
    ...{
      talking_points: ['Pickup from 7:00', 'Delivery over $40 is free'],
      questions: ['Pickup or delivery?'],
    },
    ...{ callback_number: '+97225550100', speech: null },
  },
  outcomes: [
    { id: 'interested', label: 'Interested', success: true },
    { id: 'not_interested', label: 'Not interested', success: false },
    { id: 'callback', label: 'Asked to be called back', success: false },
    { id: 'wrong_person', label: 'Wrong person', success: false },
  ],
  variants: [opening('a', 100)],
  caller_numbers: [CALLER],
  timezone: 'America/New_York',
  windows: [{ days: [6, 0, 1, 2, 3], start: '09:00', end: '20:00' }],
  ...{ max_concurrent: 5, calls_per_second: 1, max_attempts: 2, retry_after_minutes: 120 },
  ...{ max_call_seconds: 300, budget_usd: 0, require_consent: false },
  ...changes,
});

const opening = (id: string, weight: number, text = '') => ({
  ...{ id, name: id.toUpperCase(), weight },
  ...{ opening: text, guidance: '', voice: '' },
});

const goal = (text: string, agent_name = 'Noa') => ({ ...configOf({}).agent, goal: text, agent_name });

/** A person who hasn't been called yet. `at` is the person's position in the list. */
function personAt(at: number): Contact {
  const names = [FIRST_NAMES, LAST_NAMES].map((all) => all[at % all.length]);
  return {
    id: `contact-${at + 1}`,
    name: names.join(' '),
    phone: `+1${AREAS[Math.floor(at / 100) % AREAS.length]}55501${String(at % 100).padStart(2, '0')}`,
    fields: { City: 'New York' },
    ...{ consent: true, consent_source: 'existing_customer', status: 'pending', attempts: 0, outcome: '' },
    ...{ summary: '', variant: '', wasAnswered: false, cents: 0, due: 0, updated: Date.now() - 30 * HOUR_MS },
  };
}

/** The person at this position of the list, after a call. */
function calledAt(at: number, { outcomes, variants }: Config): Contact {
  const person = personAt(at);
  const { outcome, answers, seconds, summary = '' } = ENDINGS[at % 10]!;
  const variant = variants[Math.floor(at / 10) % variants.length]!.id;
  // the second variant of the call has better results
  const place = variant === 'b' && outcome === 1 ? 0 : outcome;
  return {
    ...person,
    ...{ variant, summary, wasAnswered: answers, attempts: answers ? 1 + (at % 2) : 2 },
    status: outcome === 'opted_out' ? 'dnc' : 'done',
    outcome: typeof place === 'string' ? place : outcomes[place]!.id,
    cents: seconds && Math.ceil(seconds / 60) * 3 + 1,
    updated: person.updated - at * 20_000,
  };
}

function campaign(
  owner: string,
  id: string,
  status: Campaign['status'],
  changes: Partial<Config>,
  more: Partial<Campaign> & { called?: number; waiting?: number; due?: number },
): Campaign {
  const config = configOf(changes);
  const { called = 0, waiting = 0, due = 0, ...rest } = more;
  const people = Array.from({ length: called + waiting }, (_, at) =>
    at < called ? calledAt(at, config) : { ...personAt(at), due },
  );
  if (status === 'stopped') callNobodyElse(people);
  return {
    ...{ id: `campaign-${id}`, owner, version: 1, config, status, reason: '', contacts: people },
    ...{ listVersion: people.length ? 1 : 0, rehearsals: [] },
    ...rest,
  };
}

const rehearsal = (): Rehearsal => ({
  call_id: 'rehearsal-moved',
  created_at: timeAt(Date.now() - 5 * HOUR_MS),
  status: 'completed',
  duration_seconds: 42,
  voice_moved: { why: 'http_402', to: 'Daniel' },
  transcript: [
    { role: 'agent', text: 'Hi, this is Noa from Olive Street Bakery. Do you have a minute?' },
    { role: 'owner', text: 'Yes. What’s new for the holidays?' },
    { role: 'agent', text: 'Honey cakes from Monday. Shall I keep one for you?' },
    { role: 'owner', text: 'Please do.' },
  ],
});

export function readyCalling(owner: string): Calling {
  const today = Date.now();
  return {
    campaigns: [
      campaign(
        owner,
        'spring',
        'completed',
        {
          name: 'Spring menu A/B test',
          agent: goal('Tell customers about the spring menu and offer a tasting'),
          variants: [
            opening('a', 50, 'Hi {first_name}, it’s Olive Street Bakery. Our spring menu is here.'),
            opening('b', 50, 'Hi {first_name}, we baked something new and thought of you.'),
          ],
          budget_usd: 120,
          require_consent: true,
        },
        { called: 1000, reason: 'all_contacts_done' },
      ),
      campaign(
        owner,
        'confirm',
        'running',
        { name: 'Order confirmations', agent: goal('Confirm tomorrow’s order and its pickup time') },
        { called: 34, waiting: 12, due: today + 5 * HOUR_MS, reason: 'owner' },
      ),
      campaign(
        owner,
        'holidays',
        'draft',
        {
          name: 'הזמנות לראש השנה',
          language: 'he',
          timezone: 'Asia/Jerusalem',
          agent: {
            ...goal('להציע ללקוחות קבועים להזמין עוגות דבש לחג', 'נועה'),
            business_name: 'מאפיית רחוב הזית',
          },
        },
        { waiting: 40, rehearsals: [rehearsal()] },
      ),
      campaign(
        owner,
        'feedback',
        'paused',
        { name: 'Catering feedback', agent: goal('Ask how the catering went and what to improve') },
        { called: 18, waiting: 22, reason: 'no_balance' },
      ),
      campaign(
        owner,
        'launch',
        'stopped',
        { name: 'Old shop: moving notice', agent: goal('Say that the shop has moved') },
        { called: 60, waiting: 15, reason: 'owner' },
      ),
    ],
    doNotCall: [
      { phone: FORBIDDEN, source: 'owner', created_at: timeAt(today - 40 * DAY_MS) },
      { phone: '+12125550109', source: 'call', created_at: timeAt(today - 3 * DAY_MS) },
      { phone: '+97235550119', source: 'call', created_at: timeAt(today - 9 * DAY_MS) },
    ],
  };
}
