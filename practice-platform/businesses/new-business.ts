import { weekInNumbers } from '../agents/week-in-numbers.ts';
import type { Business } from './businesses.ts';

export const newBusiness = { id: 'business-new', name: 'Corner Studio' };

/** A new business with only the agent manager. */
export const makeNewBusiness = (owner: string): Business => ({
  ...newBusiness,
  owner,
  agents: [{ id: 'agent-robin', name: 'Robin', role: 'Team lead', script: weekInNumbers, isManager: true }],
  file: { about: '', review: { on: false, autonomous: false }, matters: [] },
});
