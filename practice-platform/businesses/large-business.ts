// A large business: 80 agents and 120 pieces of handed-on work. Its managers form four levels, and the last two agents
// manage each other.
import { fewSentences } from '../agents/few-sentences.ts';
import type { ConversationStore } from '../conversations/conversation-store.ts';
import type { Agent, Business } from './businesses.ts';

/** The agents' ids run from `agent-hotel-0`, the manager, to `agent-hotel-79`. */
export const largeBusiness = {
  id: 'business-hotels',
  name: 'Seaside Hotels',
  layout: {
    sections: [
      { id: 'sec_front', name: 'Front desk', sort: 'name' },
      { id: 'sec_kitchen', name: 'מטבח' },
    ],
    placement: {
      'agent-hotel-70': 'sec_front',
      'agent-hotel-71': 'sec_front',
      'agent-hotel-72': 'sec_kitchen',
    },
    pinned: ['agent-hotel-73'],
    aliases: { 'agent-hotel-71': 'Night shift' },
  },
};

const firstNames = ['Alma', 'Boaz', 'Carmen', 'Dov', 'Élodie', 'Farid', 'Gila', 'Hana', 'יעל', 'Jonas'];
const lastNames = ['Adler', 'Baron', 'Costa', 'Dagan', 'Eden', 'Fuchs', 'Gold', 'Haddad'];
const roles = ['operations', 'marketing', 'sales', 'finance', 'support', 'Reservations', 'Housekeeping'];
const goals = [
  'Confirm the group booking',
  'Answer the new reviews',
  'לבדוק את מלאי המגבות',
  'Compare the laundry quotes',
];
const outcomes = ['done', 'working', 'done', 'waiting', 'done', 'done', 'failed'] as const;

export function makeLargeBusiness(owner: string, store: ConversationStore): Business {
  const agents = Array.from({ length: 80 }, (_, index): Agent => ({
    id: `agent-hotel-${index}`,
    name: `${firstNames[index % 10]} ${lastNames[Math.floor(index / 10)]}`,
    role: roles[index % roles.length] ?? '',
    script: fewSentences,
    isManager: index === 0,
    status: index % 23 === 1 ? 'paused' : 'active',
  }));
  const at = (index: number) => agents[index % agents.length]!;
  for (let index = 1; index < 78; index++) at(index).superior = at(Math.floor((index - 1) / 3));
  [at(78).superior, at(79).superior] = [at(79), at(78)];

  // if the platform stores its conversations in a folder, this work is still there from an earlier launch
  const isNew = !store.of(at(1).id).length;
  for (let index = 0; isNew && index < 120; index++) {
    const goal = goals[index % goals.length] ?? '';
    const conversation = store.add(at(1 + ((index * 7 + 3) % 79)).id, goal, [
      { role: 'user', content: goal },
    ]);
    store.change(conversation, {
      handed_on_by: at(index % 60).id,
      outcome: outcomes[index % outcomes.length],
    });
  }

  const { id, name } = largeBusiness;
  const file = { about: 'Three hotels on the coast.', review: { on: false, autonomous: false }, matters: [] };
  return { id, name, owner, agents, file };
}
