// The bakery's journeys, which are series of messages and other steps for its customers. Some are like those in old
// records: without positions, in a circle, very long.
import { DAY_MS } from '../../../app/src/shared/durations.ts';
import { newJourney, type Condition, type Graph, type Journey, type Step } from './records.ts';

const NAMES = [
  ...['Welcome new customers', 'Order confirmation', 'Friday challah reminder', 'Ask for a review'],
  ...['Wholesale price list', 'Gluten-free updates', 'Holiday orders', 'Missed pickup', 'Loyalty card'],
  ...[
    'Invite to a workshop',
    'After the workshop',
    'Cake tasting',
    'Win back quiet customers',
    'Allergy questions',
  ],
];

type Way = [source: string, target: string, condition?: Condition];

const step = (
  id: string,
  type: string,
  label: string,
  x: number,
  y: number,
  data: Step['data'] = {},
): Step => ({
  ...{ id, type, label, position: { x, y }, data },
});
const graph = (nodes: Step[], ways: Way[]): Graph => ({
  nodes,
  edges: ways.map(([source, target, condition = {}]) => ({
    ...{ id: `${source}-${target}`, source, target, label: '', condition },
  })),
});
const template = (x = 120, y = 220) =>
  step('hello', 'whatsapp_template', 'Weekly news', x, y, {
    ...{ template_name: 'weekly_news', template_language: 'en', template_params: ['{{first_name}}'] },
  });
const message = (id: string, label: string, x: number, y: number, body: string) =>
  step(id, 'whatsapp_message', label, x, y, { body, buttons: [{ type: 'QUICK_REPLY', text: 'Order' }] });
const yes: Condition = { type: 'contains_any', values: ['yes', 'כן'] };
const otherwise: Condition = { type: 'default' };

const menu = () =>
  graph(
    [
      template(),
      step('wait', 'wait_reply', 'Wait for reply', 500, 220, { timeout_minutes: 60 }),
      step('interested', 'condition', 'Interested?', 880, 220),
      message('menu', 'The menu', 1260, 80, 'Here is this week’s menu. What can we bake for you?'),
      step('tag', 'tag', 'Mark as quiet', 1260, 460, { tag: 'Quiet', operation: 'add' }),
      step('end', 'end', 'End', 1640, 220),
    ],
    [
      ...([
        ['hello', 'wait'],
        ['wait', 'interested'],
        ['interested', 'menu', yes],
      ] as Way[]),
      ...([
        ['interested', 'tag', otherwise],
        ['menu', 'end'],
        ['tag', 'end'],
      ] as Way[]),
    ],
  );

const circle = () =>
  graph(
    [
      template(),
      step('wait', 'wait_reply', 'Wait for reply', 500, 220),
      step('answered', 'condition', 'Answered?', 880, 220),
      step('pause', 'delay', 'A day later', 880, 520, { amount: 1, unit: 'days' }),
      step('end', 'end', 'End', 1260, 220),
    ],
    [
      ['hello', 'wait'],
      ['wait', 'answered'],
      ['answered', 'end', yes],
      ['answered', 'pause', otherwise],
      ['pause', 'wait'],
    ],
  );

const social = () =>
  graph(
    [
      step('hi', 'social_message', 'Hello', 120, 220, {
        body: 'Hi {{first_name}}! Would you like this week’s menu?',
        buttons: [
          { type: 'reply', title: 'Yes, please' },
          { type: 'url', title: 'Our site', url: 'https://bakery.example' },
        ],
      }),
      step('wait', 'wait_reply', 'Wait for reply', 500, 220),
      step('said', 'condition', 'What did they say?', 880, 220),
      step('menu', 'social_message', 'The menu', 1260, 120, {
        body: 'Here it is: https://bakery.example/menu',
        buttons: [],
      }),
      step('end', 'end', 'End', 1640, 220),
    ],
    [
      ['hi', 'wait'],
      ['wait', 'said'],
      ['said', 'menu', { type: 'button', value: 'Yes, please' }],
      ['said', 'end', otherwise],
      ['menu', 'end'],
    ],
  );

function long(): Graph {
  const nodes = Array.from({ length: 100 }, (_, at) => {
    const [x, y] = [120 + (at % 10) * 360, 130 + Math.floor(at / 10) * 420];
    if (!at) return template(x, y);
    if (at === 99) return step('end', 'end', 'End', x, y);
    return at % 2
      ? step(`wait-${at}`, 'delay', `Pause ${at}`, x, y, { amount: at, unit: 'hours' })
      : message(
          `tip-${at}`,
          `Baking tip ${at / 2}`,
          x,
          y,
          `Tip ${at / 2}: let the dough rest before you shape it.`,
        );
  });
  return graph(
    nodes,
    nodes.slice(1).map(({ id }, at) => [nodes[at]!.id, id]),
  );
}

export function readyJourneys(now: number): Journey[] {
  const bare = menu();
  for (const one of bare.nodes) delete one.position;
  const own = [
    newJourney('flow-menu', 'Send the menu', 'approved', menu()),
    newJourney('flow-catering', 'Catering inquiry', 'active', circle()),
    newJourney('flow-birthday', 'Birthday cake', 'draft', bare),
    newJourney('flow-social', 'Menu on Instagram', 'draft', social()),
    newJourney('flow-course', 'Baking course by WhatsApp', 'draft', long()),
  ];
  const others = Array.from({ length: 60 - own.length }, (_, at) => {
    const season = ['', ' (spring)', ' (summer)', ' (fall)'][Math.floor(at / NAMES.length)] ?? ' (old)';
    return newJourney(`flow-${at + 1}`, NAMES[at % NAMES.length]! + season, 'draft', menu());
  });
  return [...own, ...others].map((one, at) => ({ ...one, updated: now - at * 1.7 * DAY_MS }));
}
