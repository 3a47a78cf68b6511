// The files and web pages that the school's agents have made so far: of all kinds, private and public.
import type { Made } from '../agents/script.ts';
import type { Conversation } from '../conversations/conversation-store.ts';
import { documentPath, type DocumentName } from '../documents/index.ts';
import { timeIn } from '../server/routes.ts';

const pictures = [
  'Course cover',
  'Open house poster',
  'Story for Friday',
  'Banner for the site',
  'Team photo',
];
const documents: DocumentName[] = [
  'Weekly report.docx',
  'Orders.xlsx',
  'Spring plan.pptx',
  'Customers.csv',
  'Opening hours.txt',
  'Recipe.md',
  'הצעת מחיר.docx',
];

const made: Made[] = [
  ...pictures.flatMap((title, at) => [
    { kind: 'image', title: `${title}.png`, url: `/api/uploads/core/post-${at + 1}.png`, tool: 'image.make' },
    {
      kind: 'image',
      title: `genimg_${'0a1b2c3d4e5f'.slice(at)}${'7'.repeat(at)}.png`,
      url: `/api/uploads/core/post-${at + 6}.png`,
    },
  ]),
  { kind: 'image', title: 'Sign-ups by week.png', url: '/api/agent-media/school/chart.png' },
  ...documents.map((title) => ({ kind: 'file', title, url: documentPath(title) })),
  { kind: 'file', title: 'Campus tour.webm', url: '/api/uploads/core/tour.webm', tool: 'video.render' },
  {
    kind: 'file',
    title: 'Lesson one.webm',
    url: '/api/agent-media/school/lesson-one.webm',
    tool: 'video.render',
  },
  {
    kind: 'file',
    title: 'Welcome message.wav',
    url: '/api/agent-media/school/welcome.wav',
    tool: 'audio.speak',
  },
  { kind: 'file', title: 'Closing tune.wav', url: '/api/uploads/closing-tune.wav', tool: 'music.make' },
  { kind: 'site', title: 'Spring course', url: '/practice/core/spring-cakes' },
  { kind: 'site', title: 'Opening hours', url: '/practice/core/opening-hours' },
  { kind: 'file', title: 'Landing page draft', url: '/api/agents/files/school/draft.html?preview=1' },
  { kind: 'file', title: 'Price list.pdf', url: '/api/uploads/price-list.pdf' },
  { kind: 'file', title: 'Contract draft.pdf', url: '/api/agents/files/school/contract.pdf' },
  { kind: 'site', title: 'Partner offer', url: 'https://partners.example/offer' },
  { kind: 'image', title: 'What I saw', url: '/api/uploads/core/seen.png', tool: 'browser.look' },
];

export const schoolWork = (): Conversation[] =>
  made.map((one, at) => {
    const ts = timeIn(-30 - at * 7);
    return {
      id: `conversation-school-made-${at}`,
      agent_id: `agent-school-${(at % 17) + 1}`,
      title: one.title,
      channel: 'agent_task',
      archived: true,
      messages: [],
      artifacts: [{ ...one, run_id: `run-school-${at}`, ts }],
      created_at: ts,
      updated_at: ts,
    };
  });
