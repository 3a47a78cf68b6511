// A business for trying the live team, the app's page that shows all agents at work: departments three levels deep,
// portraits, goals, agents who lead others, and some who belong to no group.
import { fewSentences } from '../agents/few-sentences.ts';
import { minuteOfResearch } from '../agents/minute-of-research.ts';
import { weekInNumbers } from '../agents/week-in-numbers.ts';
import { workAlone } from '../agents/work-alone.ts';
import type { Script } from '../agents/script.ts';
import type { Agent, Business } from './businesses.ts';

export const school = { id: 'business-school', name: 'Lumen Online School' };

type Row = [
  name: string,
  role: string,
  goal: string,
  more?: Partial<Agent> & { key?: string; female?: true },
];

/** Each agent reports to the last one before it that is a level higher. The last seven report to nobody. */
const rows: [level: number, ...Row][] = [
  [0, 'Amir Shalev', 'Managing director', 'Keeps the school growing, and the team in step.', { key: 'ceo' }],
  [
    1,
    'Dana Koren',
    'Head of marketing',
    'Fills every course two weeks before it starts.',
    { key: 'cmo', female: true },
  ],
  [2, 'Theo Lang', 'Social media', 'Posts daily, and answers every comment.', { key: 'social' }],
  [2, 'Mira Stone', 'Email campaigns', 'Writes the newsletter that people open.', { key: 'email' }],
  [2, 'Paul Reyes', 'Paid ads', 'Keeps the cost of a sign-up below 9 dollars.', { key: 'paid' }],
  [2, 'Uri Gal', 'SEO', 'Brings the course pages to the first page of results.', { key: 'seo' }],
  [1, 'Nina Vogel', 'Head of sales', 'Turns visits into enrollments.', { key: 'sales', female: true }],
  [2, 'Omer Dayan', 'Follow-up calls', 'Calls back within the hour.', { key: 'followup' }],
  [2, 'Kim Park', 'Enrollments', 'Helps people choose the right course.', { key: 'closer' }],
  [1, 'Ruth Adler', 'Head of student success', 'No student is left without an answer.', { key: 'students' }],
  [2, 'Leo Brandt', 'Student support', 'Answers questions around the clock.', { key: 'support' }],
  [2, 'Ines Costa', 'Mentoring', 'Matches students with mentors.', { key: 'mentors', status: 'paused' }],
  [3, 'Yoav Tal', 'Exercise reviews', 'Reviews every exercise within a day.', { key: 'retention' }],
  [1, 'Felix Moss', 'Finance', 'Knows where every cent goes.', { key: 'cfo' }],
  [
    2,
    'Sara Lind',
    'Bookkeeping',
    'Books every invoice on the day it comes.',
    { key: 'bookkeeping', trouble: 'The bank connection has expired.' },
  ],
  [2, 'Ben Amar', 'Collections', 'Reminds kindly, and always on time.', { key: 'collections' }],
  [1, 'Hila Perez', 'Course content', 'Plans the lessons of the next season.', { key: 'creative' }],
  [0, 'Jonas Weil', 'Video editing', 'Cuts lessons into clips.', { key: 'video' }],
  [0, 'Ella Grant', 'Research', 'Watches what other schools teach.', { key: 'research' }],
  [0, 'Max Otto', 'Website', 'Keeps the site fast.', { key: 'web' }],
  [0, 'Lia Romano', 'Events', 'Runs the monthly open house.', { key: 'events' }],
  [0, 'Tom Fisher', 'Contracts', 'Reads the small print.', { key: 'contracts' }],
  [0, 'Gal Noy', 'Automation', 'Does away with copying and pasting.', { key: 'automation' }],
  [0, 'Zoe Hart', 'Branding', 'Makes everything look like one school.', { key: 'brand' }],
];

const departments: Record<string, string> = {
  'Head of marketing': 'Marketing',
  'Head of sales': 'Sales',
  'Head of student success': 'Students',
};
const scripts: Script[] = [workAlone, weekInNumbers, minuteOfResearch, fewSentences];

/**
 * The agents are `agent-school-1` and up. `agent-school-0` is the agent manager, which has no card on the page of the
 * live team.
 */
export function makeSchool(owner: string): Business {
  const manager: Agent = {
    id: 'agent-school-0',
    name: 'Robin',
    role: 'Team lead',
    script: weekInNumbers,
    isManager: true,
  };
  const above: (Agent | null)[] = [];
  const agents = rows.map(([level, name, role, team_goal, more = {}], index): Agent => {
    const { key, female, ...others } = more;
    const id = `agent-school-${index + 1}`;
    const agent: Agent = {
      id,
      name,
      role,
      script: scripts[index % scripts.length]!,
      superior: above[level - 1] ?? null,
      departments: departments[role] ? [departments[role]] : undefined,
      metadata: {
        team_goal,
        team_key: key,
        team_order: index + 1,
        avatar_url: `/api/uploads/agent-avatars/${id}.png`,
        avatar_updated_at: '2026-01-05',
        ...(female && { gender: 'f' }),
        ...(index === 0 && { team_profile: { company_name: school.name } }),
      },
      ...others,
    };
    above[level] = agent;
    return agent;
  });
  const file = { about: 'Teaches online.', review: { on: false, autonomous: false }, matters: [] };
  return { ...school, owner, agents: [manager, ...agents], file };
}
