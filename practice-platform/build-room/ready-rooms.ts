// The conversations in the first owner's build room at the start.
import { HOUR_MS } from '../../app/src/shared/durations.ts';
import { timeAt } from '../server/routes.ts';
import { newConversation, say, type RoomConversation } from './rooms.ts';

type Said = [role: 'user' | 'assistant', content: string];

function conversation(id: string, title: string, hoursAgo: number, said: Said[]): RoomConversation {
  const made = newConversation(title, id);
  const begun = Date.now() - hoursAgo * HOUR_MS;
  for (const [at, [role, content]] of said.entries())
    say(made, role, content, { id: `${id}-${at + 1}`, created_at: timeAt(begun + at * 60_000) });
  return made;
}

const file = (name: string) => `/api/uploads/workroom/${name}`;

function launch() {
  const made = conversation('room-launch', 'Launch of the spring menu', 5, [
    ['user', 'We’re launching the spring menu next week. Prepare everything we need.'],
    [
      'assistant',
      'Here’s what I made:\n\n- two images for the window and the posts\n- a short video\n- the text for the answering machine\n- a price list\n\nThe order page is ready too. **Tell me what to change.**',
    ],
  ]);
  const results = [
    ['Order page', '/apps/app-orders/preview'],
    ['Sources for the prices', 'https://sources.practice.example/flour'],
    ['Price list', file('price-list.pdf')],
    ['Newsletter for regulars', '/audiences/campaigns?draft=acd_0123456789abcdef0123456789abcdef'],
    ['Answering machine', file('recording-spring.wav')],
    ['Spring cakes in ten seconds', file('clip-spring.webm')],
    ['Poster that was moved', file('missing-poster.png')],
    ['Lemon cake', file('lemon-2.png')],
    ['Strawberry cake', file('strawberry-3.png')],
  ];
  made.events = results.map(([title, url], at) => ({
    id: `room-launch-made-${at}`,
    event_type: 'tool_completed',
    run_id: 'room-launch-run',
    conversation_id: made.id,
    title,
    artifact: { id: `room-launch-artifact-${at}`, title, url },
    created_at: timeAt(Date.now() - 5 * HOUR_MS + at * 30_000),
  }));
  made.workspace.plan = {
    title: 'Launch of the spring menu',
    done: 3,
    total: 4,
    steps: [
      { title: 'Images and video', status: 'done' },
      { title: 'Order page', status: 'done' },
      { title: 'Price list', status: 'done' },
      { title: 'Newsletter', status: 'todo' },
    ],
  };
  return made;
}

const asked = ['How about a smaller box?', 'And with nuts?', 'What would it cost?', 'Can we deliver it?'];
const answered = [
  'A smaller box works well for two people. It needs a new label.',
  'With nuts it needs a line about allergens on the label and on the order page.',
  'About 24 a box, if the mill keeps its prices.',
  'Yes, in town on weekdays. Add it to the order page as an option.',
];

const long = () =>
  conversation(
    'room-long',
    'Ideas for the gift boxes',
    400,
    Array.from({ length: 300 }, (_, at): Said => {
      const turn = (at >> 1) % asked.length;
      return at % 2 ? ['assistant', `${answered[turn]} (Idea ${(at + 1) / 2})`] : ['user', asked[turn]!];
    }),
  );

/** Newest first. */
export const readyConversations = () => [
  launch(),
  conversation('room-hebrew', 'עמוד הזמנות לחגים', 30, [
    ['user', 'אנחנו צריכים עמוד הזמנות לחגים, עם חלות ועוגות דבש.'],
    ['assistant', 'הכנתי טיוטה עם **שלוש חבילות**: קטנה, משפחתית וחגיגית. אפשר להזמין עד יומיים לפני החג.'],
  ]),
  conversation('room-contract', 'Contract with the mill', 60, [
    ['user', 'What should the new contract with the mill say about late deliveries?'],
    ['assistant', 'A fixed reduction for each day is the simplest: 2% a day, up to 10%.'],
  ]),
  conversation('room-agent', 'An agent for phone orders', 130, [
    ['user', 'Could an agent take orders on the phone?'],
    ['assistant', 'Yes. It needs the price list, the opening hours and a number to call.'],
  ]),
  conversation('room-meeting', 'Meeting with the landlord', 260, [
    ['user', 'Plan a meeting with the landlord about the second oven.'],
    ['assistant', 'I suggest Tuesday at 10:00. The plan of the kitchen should be on the table.'],
  ]),
  long(),
];
