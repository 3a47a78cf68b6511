// The first owner's voice agents: one that has taken calls for two months, a draft in Hebrew, and a large flow.
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../app/src/shared/durations.ts';
import { assess } from './assessments.ts';
import { nextWords, type Caller } from './callers.ts';
import { field, flow, step } from './flows.ts';
import {
  defaultIntegrations,
  timeOf,
  type FlowDocument,
  type Profile,
  type Step,
  type VoiceWork,
} from './records.ts';
import { beginRun, speak } from './runs.ts';

const BAKERY = 'business-bakery';
const LEADS = 120;

/** The agent "Order line" in each of its revisions. */
function orderLines(): FlowDocument[] {
  const first = flow({
    name: 'Order line',
    language: 'en',
    purpose: 'Take orders for pickup and answer questions about the bakery.',
    greeting: 'Olive Street Bakery, hello! I’m the bakery’s AI assistant. What would you like to order?',
    instructions: 'Find out what the caller would like and when they’ll pick it up.',
    fields: ['request:Order', 'day:Pickup day', 'name:Name', 'phone:Phone number:phone'],
    success: 'Your order is written down. We’ll call you if anything is unclear.',
  });
  const second: FlowDocument = {
    ...first,
    knowledge: [
      'We bake rye, challah and rolls every morning except Saturday.',
      'Birthday cakes start at 140 shekels and need two days’ notice.',
      'Delivery is free within the neighborhood for orders above 200 shekels.',
    ].join('\n'),
    topics: [
      {
        id: 'topic_hours',
        title: 'Opening hours',
        answer: 'We’re open from 7 to 7, every day but Saturday.',
      },
      {
        id: 'topic_allergens',
        title: 'Allergens and gluten',
        answer: 'We bake gluten-free bread on Tuesdays, in an oven of its own.',
      },
    ],
  };
  const [welcome, confirm, save, end] = second.nodes as [Step, Step, Step, Step];
  const third: FlowDocument = {
    ...second,
    nodes: [
      {
        ...welcome,
        required: ['request'],
        exits: [
          { target: 'pickup', when: 'Bread, rolls and anything else' },
          { target: 'cake', when: 'It’s a birthday cake' },
          { target: 'end', when: 'Caller says goodbye', requires_details: false },
        ],
      },
      step('cake', 'conversation', 'Birthday cake', [2, 1], {
        instructions: 'Ask for how many guests the cake should be.',
        required: ['guests'],
        exits: [{ target: 'pickup', when: 'The number of guests is known' }],
      }),
      step('pickup', 'conversation', 'Pickup', [0, 2], {
        instructions: 'Ask when they’ll come, and for a name and a phone number.',
        required: ['day', 'name', 'phone'],
        exits: [{ target: 'confirm', when: 'All details are known' }],
      }),
      { ...confirm, y: 620 },
      { ...save, y: 810 },
      { ...end, y: 1000 },
    ],
    fields: [...first.fields, field('guests:Number of guests:number')],
    voice: { ...first.voice!, style: 'warm' },
    qualification: {
      guidance: 'A good order is large enough to bake for, and leaves us time to do it well.',
      criteria: [
        {
          id: 'criterion_order',
          title: 'Clear order',
          instructions: 'The caller says what they’d like, and how much of it.',
          weight: 3,
        },
        {
          id: 'criterion_time',
          title: 'Enough notice',
          instructions: 'There are two days or more until pickup.',
          weight: 2,
        },
        {
          id: 'criterion_budget',
          title: 'Budget',
          instructions: 'The caller has named a price or accepted ours.',
          weight: 1,
        },
      ],
    },
    integrations: {
      ...defaultIntegrations,
      enabled: true,
      contact: {
        list_ids: ['list-8'],
        fields: { phone: 'phone', full_name: 'name' },
        custom_fields: {},
        tags: ['phone-order'],
      },
      handoffs: [
        {
          agent_id: 'agent-clara',
          instructions: 'Add this order to the baking plan and tell me if the day is already full.',
          when: [],
        },
      ],
    },
  };
  return [first, second, third];
}

const holidayLine = (): FlowDocument => {
  const document = flow({
    name: 'הזמנות לחגים',
    language: 'he',
    purpose: 'לקבל הזמנות לחגים ולתאם יום לאיסוף.',
    greeting: 'מאפיית רחוב הזית, שלום! כאן העוזרת הדיגיטלית. מה להכין לחג?',
    instructions: 'לברר מה להכין ולמתי, ולבקש שם וטלפון.',
    fields: [
      'request:ההזמנה',
      'day:יום איסוף:choice:ערב חג|יום לפני החג',
      'name:שם',
      'phone:מספר טלפון:phone',
    ],
    topics: [['שעות פתיחה בחג', 'בערב חג פתוח עד 14:00, ובחג עצמו סגור.']],
    success: 'ההזמנה נרשמה. נתראה לפני החג!',
  });
  return {
    ...document,
    voice: { ...document.voice!, provider: 'minimax', voice_id: 'he:noa:warm', style: 'warm' },
  };
};

const MENUS = [
  ...['Breakfast', 'Brunch', 'Sandwiches', 'Salads', 'Soups', 'Quiches', 'Cheese platters', 'Fish platters'],
  ...['Vegan dishes', 'Gluten-free dishes', 'Children’s menu', 'Cakes', 'Tarts', 'Cookies', 'Fruit platters'],
  ...['Coffee break', 'Wedding buffet', 'Holiday dinner'],
];
const SIZES = [10, 20, 30, 40, 50, 60, 80, 100, 150, 200];

/** Sixty steps, and the most knowledge that an agent can have. */
function cateringDesk(): FlowDocument {
  const contact = ['guests', 'day', 'name', 'phone'];
  const base = flow({
    name: 'Catering desk',
    language: 'en',
    purpose: 'Find the right menu for an event and take the details for an offer.',
    greeting: 'Hello, this is the AI assistant of Olive Street Catering. What are you celebrating?',
    instructions: 'Find out what kind of event it is.',
    fields: [
      ...['request:Event', 'guests:Number of guests:number', 'day:Day of the event', 'diet:Special diets'],
      ...['name:Name', 'phone:Phone number:phone'],
    ],
    topics: [
      ['Delivery', 'We deliver within 30 kilometers, with plates and cutlery if you like.'],
      ['Tasting', 'For more than 60 guests there’s a free tasting for two.'],
      ['Payment terms', 'A quarter is due with the order, the rest after the event.'],
    ],
    success: 'Thank you! You’ll get a written offer by tomorrow.',
  });
  const [welcome, confirm, save, end] = base.nodes as [Step, Step, Step, Step];
  const menus = MENUS.flatMap((menu, at) => {
    const [id, name] = [`menu_${at + 1}`, menu.toLowerCase()];
    return [
      step(id, 'conversation', menu, [at, 2], {
        instructions: `Describe our ${name} in two sentences and ask for how many guests.`,
        required: ['guests'],
        exits: [{ target: `${id}_diet`, when: 'The number of guests is known' }],
      }),
      step(`${id}_diet`, 'conversation', `${menu}: diets`, [at, 3], {
        instructions: 'Ask about allergies and special diets.',
        required: ['diet'],
        exits: [{ target: `${id}_day`, when: 'Special diets are known' }],
      }),
      step(`${id}_day`, 'conversation', `${menu}: day`, [at, 4], {
        instructions: 'Ask for the day of the event, and how to reach the caller.',
        required: contact,
        exits: [{ target: 'confirm', when: 'All details are known' }],
      }),
    ];
  });
  const middle = { x: 50 + 8 * 320 };
  const nodes: Step[] = [
    {
      ...welcome,
      ...middle,
      required: ['request'],
      exits: [{ target: 'menu', when: 'The kind of event is known' }],
    },
    step('menu', 'conversation', 'Choose a menu', [8, 1], {
      instructions: 'Suggest two menus that fit the event.',
      exits: MENUS.map((menu, at) => ({ target: `menu_${at + 1}`, when: `The caller chooses ${menu}` })),
    }),
    ...menus,
    {
      ...{ ...confirm, ...middle },
      y: 1000,
      required: contact,
      exits: [...confirm.exits, { target: 'retry', when: 'Something is wrong' }],
    },
    step('retry', 'conversation', 'Correct the details', [9, 5], {
      instructions: 'Ask again for what was wrong.',
      required: contact,
      exits: [{ target: 'confirm', when: 'All details are known' }],
    }),
    { ...save, ...middle, y: 1190, required: contact },
    { ...end, ...middle, y: 1380 },
  ];
  const knowledge = MENUS.flatMap((menu, at) =>
    SIZES.map(
      (guests) =>
        `${menu} for ${guests} guests: ${guests * (28 + at * 3)} shekels, with plates and delivery. Order ${2 + Math.ceil(guests / 50)} days ahead.`,
    ),
  );
  return { ...base, nodes, knowledge: fill(knowledge, 16_000) };
}

/** Joins lines up to `most` characters, leaving out those that don't fit. */
function fill(lines: string[], most: number) {
  let text = '';
  for (const line of lines) if (text.length + line.length < most) text += `${text && '\n'}${line}`;
  return text;
}

export function addReadyAgents(work: VoiceWork) {
  const now = Date.now();
  const revisions = orderLines().map((document, at) => ({
    id: `revision-orders-${at + 1}`,
    created_at: timeOf(now - [61, 34, 9][at]! * DAY_MS),
    document,
  }));
  const orders: Profile = {
    ...{ id: 'voice-orders', business_id: BAKERY, version: 7, enabled: true },
    ...{ draft: revisions[2]!.document, published_id: revisions[2]!.id, revisions: revisions.reverse() },
  };
  const draft = (id: string, document: FlowDocument): Profile => ({
    ...{
      id,
      business_id: BAKERY,
      version: 2,
      enabled: true,
      draft: document,
      published_id: '',
      revisions: [],
    },
  });
  work.profiles.push(orders, draft('voice-holidays', holidayLine()), draft('voice-catering', cateringDesk()));
  work.lines.set('+12125550142', orders.id);
  addCalls(work, orders, now);
}

const FIRST = 'Grace Omar Lena Jonas Amira Hugo Clara Felix Nadia Marco Sofia Liam Mei Aisha Tom Zara'.split(
  ' ',
);
const LAST = 'Murphy Haddad Fischer Okafor Rossi Tanaka Novak Silva Berger Nasser Dubois Larsen Moreno'.split(
  ' ',
);
const WISHES = [
  'Hi, I’d like two rye loaves and a challah for the weekend',
  'I need a birthday cake for my daughter, chocolate if possible',
  'Could you put aside twenty rolls for our office breakfast',
  'We’re having guests and need bread and something sweet',
  'I’d like to order four sourdough loaves every week for our café',
  'Do you make a lemon cake without nuts? I’d like one',
];

function addCalls(work: VoiceWork, profile: Profile, now: number) {
  for (let at = 0, saved = 0; saved < LEADS; at++) {
    // spreads the calls over the last sixty days, with more on recent days, and over the hours of each day
    const even = now - 60 * DAY_MS * (1 - saved / LEADS) ** 1.2 - (at % 5) * 7 * MINUTE_MS;
    // Saturday's callers call on Friday instead, and few call on a Tuesday
    const about = even - ({ 6: DAY_MS, 2: (at % 4) * DAY_MS }[new Date(even).getUTCDay()] ?? 0);
    const byDay = about - (about % DAY_MS) + (300 + ((at * 97) % 720)) * MINUTE_MS;
    const time = byDay < now - 10 * MINUTE_MS ? byDay : about - 40 * MINUTE_MS;
    const caller: Caller = {
      name: `${FIRST[at % FIRST.length]} ${LAST[(at * 5) % LAST.length]}`,
      phone: `+9725${20_000_000 + at * 1237 * 9}`,
      email: '',
      wish: WISHES[at % WISHES.length]!,
      like: at,
      patience: at % 5 === 3 ? at % 4 : undefined,
      question: at % 6 === 1 ? 'What are your opening hours?' : undefined,
      onlyAsks: at % 12 === 7,
      rejection: at % 17 === 4 ? 'model_timeout' : at % 29 === 6 ? 'invalid_decision' : undefined,
    };
    const revision = profile.revisions.find(({ created_at }) => Date.parse(created_at) < time);
    converse(work, profile, caller, time, revision ?? profile.revisions.at(-1));
    saved = work.leads.length;
  }
  work.leads.forEach((lead, at) => {
    followUp(lead, at, now);
    // earlier assessments were made with earlier drafts
    for (let age = 0; age < at % 4; age++)
      lead.assessments.push(assess(lead, { ...profile, version: 7 - age }, now - (age + 1) * DAY_MS));
  });
  for (let at = 0; at < 9; at++) {
    const caller = { name: 'Dana Levi', phone: '+972525550134', email: '', wish: WISHES[at % 6]!, like: at };
    converse(
      work,
      profile,
      { ...caller, patience: at % 2 ? 3 : undefined },
      now - at * 3 * DAY_MS - MINUTE_MS,
    );
  }
  for (const made of [work.runs, work.leads])
    made.sort((one, other) => other.created_at.localeCompare(one.created_at));
}

function converse(
  work: VoiceWork,
  profile: Profile,
  caller: Caller,
  begun: number,
  revision?: Profile['revisions'][number],
) {
  const run = beginRun(work, profile, { mode: revision ? 'phone' : 'simulation', revision, at: begun });
  for (let words = nextWords(caller, run); words; words = nextWords(caller, run))
    speak(work, run, { ...words, at: begun + (run.events.length + 1) * 11_000 });
}

const NEXT_STEPS = [
  'Call back with a price',
  'Send photos of the last three cakes',
  'Ask whether Friday morning works too',
  'Offer a standing order',
];

/** What the owner has done about a lead so far. `at` is the lead's place in the list, 0 for the newest. */
function followUp(lead: VoiceWork['leads'][number], at: number, now: number) {
  if (at < 12 && at % 3) return;
  const isOld = at > 40;
  const status = isOld
    ? ['won', 'done', 'lost', 'won', 'qualified'][at % 5]!
    : ['new', 'in_progress', 'qualified', 'in_progress'][at % 4]!;
  const isOpen = !['won', 'lost', 'done'].includes(status);
  const change = {
    status,
    next_step: isOpen || at % 2 ? NEXT_STEPS[at % NEXT_STEPS.length]! : '',
    // includes seconds, as if another program had written it
    due_at:
      isOpen && at % 3 ? timeOf(now + ((at % 9) - 4) * 0.7 * DAY_MS + at * 17 * MINUTE_MS + 12_345) : '',
    notes: at % 7 ? '' : 'Prefers a call in the morning.',
  };
  const created_at = timeOf(Math.min(now, Date.parse(lead.created_at) + 3 * HOUR_MS));
  Object.assign(lead, change, { work_version: 2, changes: [{ version: 2, created_at, change }] });
}

export const readyVoices = [
  { provider: 'openai', id: 'sage', name: 'Sage' },
  { provider: 'openai', id: 'coral', name: 'Coral' },
  { provider: 'minimax', id: 'en:grace:calm', name: 'Grace, calm' },
  { provider: 'minimax', id: 'he:noa:warm', name: 'Noa, warm' },
];
