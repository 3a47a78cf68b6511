// Creates whole teams from a template. As on the real platform, their portraits are drawn one after the other.
import { randomUUID } from 'node:crypto';
import { fewSentences } from '../agents/few-sentences.ts';
import type { Agent, Businesses } from '../businesses/businesses.ts';
import { asText, Refusal, timeNow, type Routes } from '../server/routes.ts';

const PORTRAIT_MS = 1500;

const teams = {
  shop: {
    label: 'Online store',
    desc: 'Sells, ships and keeps customers coming back.',
    staff: [
      ['Lior Sand', 'Store manager'],
      ['Amy Frost', 'Customer service'],
      ['Noam Bar', 'Campaigns'],
      ['Elsa Ruiz', 'Orders and stock'],
    ],
  },
  clinic: {
    label: 'Clinic',
    desc: 'Books appointments, reminds patients and keeps the calendar full.',
    staff: [
      ['Dr. Tamar Gold', 'Practice manager'],
      ['Joel Kerr', 'Appointments'],
      ['Maya Lin', 'Patient messages'],
    ],
  },
  agency: {
    label: 'Marketing agency',
    desc: 'Content, ads and reports for several customers at once.',
    staff: [
      ['Ron Adler', 'Account director'],
      ['Ida Novak', 'Content'],
      ['Sam Okafor', 'Ads'],
      ['Gili Shaham', 'Reports'],
      ['Leo Marsh', 'Design'],
    ],
  },
} as const;

export function readyTeams(
  { openBusiness }: Businesses,
  after: (ms: number, act: () => void) => void,
): Routes {
  return {
    'GET /api/agents/team-templates': () => ({
      body: {
        templates: Object.entries(teams).map(([key, { label, desc, staff }]) => ({
          key,
          label,
          desc,
          agents: staff.length,
        })),
      },
    }),
    'POST /api/agents/spin-up-team': (call) => {
      const team = teams[asText(call.body.template) as keyof typeof teams];
      if (!team) throw new Refusal(404, 'There is no such team');
      const { agents } = openBusiness(call);
      let lead: Agent | null = null;
      const hired = team.staff.map(([name, role], at) => {
        const agent: Agent = {
          id: randomUUID(),
          name,
          role,
          script: fewSentences,
          superior: lead,
          metadata: {},
        };
        lead ??= agent;
        agents.push(agent);
        after((at + 1) * PORTRAIT_MS, () => {
          const avatar_url = `/api/uploads/agent-avatars/${agent.id}.png`;
          agent.metadata = { ...agent.metadata, avatar_url, avatar_updated_at: timeNow() };
        });
        return agent;
      });
      return {
        body: { agents: hired.map(({ id, name, role }) => ({ id, name, role })), count: hired.length },
      };
    },
  };
}
