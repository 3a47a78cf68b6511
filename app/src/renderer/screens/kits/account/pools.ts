// The agents and the apps that a thing can be shared with.
import { asRecord, asText, listIn, type ScreenContext } from '../../host/index.ts';

export interface Named {
  id: string;
  /** Its id when it has none. */
  name: string;
}

export const readAgents = async (ctx: ScreenContext): Promise<Named[]> =>
  listIn(await ctx.get('/api/agents'), 'agents').map(readNamed);

export const readOwnedApps = async (ctx: ScreenContext): Promise<Named[]> =>
  ownedApps(await ctx.get('/api/apps')).map(readNamed);

/** Of an answer of "/api/apps", those that are the owner's own and not only shared with them. */
const ownedApps = (answer: unknown) =>
  listIn(answer, 'apps')
    .map(asRecord)
    .filter((app) => (app.access_role || app._access_role || 'owner') === 'owner');

export function readNamed(entry: unknown): Named {
  const { id, name } = asRecord(entry);
  return { id: asText(id), name: asText(name) || asText(id) };
}
