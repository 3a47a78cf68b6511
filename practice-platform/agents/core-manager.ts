// The agent manager's replies on the Core screen: it answers, asks first for what is missing, or hands out the work.
import type { Made, Move, Script, TeamWork } from './script.ts';

const SECOND = 1000;

/** A reply that is streamed in small pieces, as an AI model sends it. */
const told = (words: string): Move => ({ say: words, every: 40 });

const piece = (
  to: string,
  goal: string,
  steps: string[],
  made: Made[],
  result: string,
  more: TeamWork[] = [],
) =>
  ({
    to,
    goal,
    async *work({ pause }) {
      for (const [at, step] of steps.entries()) {
        yield { step };
        await pause(SECOND);
        if (made[at]) yield { made: made[at] };
      }
      if (more.length) yield { team: more };
      for (const one of made.slice(steps.length)) yield { made: one };
      yield { say: result };
    },
  }) satisfies TeamWork;

const file = (title: string, url: string, kind = 'file'): Made => ({ kind, title, url });

const parts = {
  page: piece(
    'agent-clara',
    'Build a landing page for the spring cakes',
    ['Reading the price list', 'Building the page', 'Checking it on a phone'],
    [
      file('test-frame.png', '/api/uploads/core/test-frame.png'),
      file('Spring cakes', '/practice/core/spring-cakes', 'website'),
    ],
    'The page is ready. It has the five cakes, their prices and a form for orders.',
    [
      piece(
        'agent-iris',
        'Write the price list as a document',
        ['Comparing the prices of flour', 'Writing the list'],
        [file('Weekly report.docx', '/api/agents/files/documents/Weekly%20report.docx')],
        'The price list is written.',
      ),
    ],
  ),
  posts: piece(
    'agent-omar',
    'Make three posts for Instagram',
    ['Looking at last spring’s posts', 'Drawing the pictures', 'Writing the captions'],
    [1, 2, 3].map((at) => file(`Spring post ${at}.png`, `/api/uploads/core/post-${at}.png`)),
    'Three posts are ready. The first one fits Thursday morning.',
  ),
  film: piece(
    'agent-ben',
    'Make a short video of the rising loaf',
    ['Choosing the scenes', 'Making the video', 'Adding the music'],
    [
      file('genimg_0001.png', '/api/uploads/core/genimg_0001.png'),
      file('Gone.mp4', '/api/uploads/core/404.mp4'),
      file('Rising loaf.webm', '/api/uploads/core/rising-loaf.webm'),
    ],
    'The video runs for three seconds and loops.',
  ),
  phone: piece(
    'agent-noa',
    'Teach a phone agent to take cake orders',
    ['Writing the greeting', 'Trying a call'],
    [],
    'The phone agent takes orders as soon as it has your number.',
  ),
};

const asked: [keyof typeof parts, RegExp, string][] = [
  ['page', /\b(page|website|site|system)\b|דף|אתר/i, 'site'],
  ['posts', /\b(posts?|system)\b|פוסט/i, 'social'],
  ['film', /\b(film|video|system)\b|סרטון/i, 'video'],
  ['phone', /\b(phone agent|system)\b/i, 'phone'],
];

const OPENING = [
  {
    question: 'Who is it for?',
    many: true,
    options: ['Regular customers', 'New neighbors', 'Cafés that order every day'],
  },
  { question: 'When should it start?', many: false, options: ['This week', 'Next month'] },
];

export const coreManager: Script = async function* ({ message, pause }) {
  const wanted = asked.filter(([, named]) => named.test(message));
  if (/\b(campaign|launch)\b|קמפיין/i.test(message) && !message.includes(OPENING[0]!.question)) {
    yield { oddEvent: { event_type: 'work_plan_ready', metadata: { opening: OPENING } } };
    yield { say: 'Two quick questions before we start.', metadata: { opening: OPENING } };
    return;
  }
  if (!wanted.length) {
    await pause(400);
    yield told(
      'Yesterday was a **good day**: 31 orders, most of them for rye bread.\n\n- Two invoices are still open\n- The mill delivers on Thursday',
    );
    return;
  }
  await pause(600);
  yield {
    oddEvent: {
      event_type: 'work_plan_ready',
      metadata: {
        system: /\bsystem\b/i.test(message),
        reply: 'Let’s do that. Here’s who does what.',
        parts: wanted.map(([part, , kind]) => ({ title: parts[part].goal, kind })),
      },
    },
  };
  await pause(1500);
  yield { team: wanted.map(([part]) => parts[part]) };
  yield told('Everything is ready. Take a look at what the team made.');
};
