// The agents and the apps that a thing can be shared with.
import { asList, asRecord, asText, type ScreenContext } from '../../host/index.ts';

export interface Named {
  id: string;
  /** Its id when it has none. */
  name: string;
}

export const readAgents = async (ctx: ScreenContext): Promise<Named[]> =>
  entriesOf(await ctx.get('/api/agents'), 'agents').map(named);

export const readOwnedApps = async (ctx: ScreenContext): Promise<Named[]> =>
  ownedApps(await ctx.get('/api/apps')).map(named);

/** Of an answer of "/api/apps", those that are the owner's own and not only shared with them. */
export const ownedApps = (answer: unknown) =>
  entriesOf(answer, 'apps').filter((app) => (app.access_role || app._access_role || 'owner') === 'owner');

/** The list comes bare, or as a member of the answer. */
const entriesOf = (answer: unknown, member: string) =>
  asList(Array.isArray(answer) ? answer : asRecord(answer)[member]).map(asRecord);

const named = ({ id, name }: Record<string, unknown>) => ({
  id: asText(id),
  name: asText(name) || asText(id),
});
