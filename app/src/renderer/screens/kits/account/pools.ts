// The agents and apps with which something, such as a secret, can be shared.
import { asRecord, asText, listIn, type ScreenContext } from '../../host/index.ts';

export interface Named {
  id: string;
  /** The name of the agent or app, or its id if it has no name. */
  name: string;
}

export const readAgents = async (ctx: ScreenContext): Promise<Named[]> =>
  listIn(await ctx.get('/api/agents'), 'agents').map(readNamed);

export const readOwnedApps = async (ctx: ScreenContext): Promise<Named[]> =>
  ownedApps(await ctx.get('/api/apps')).map(readNamed);

/** The owner's own apps in an answer of "/api/apps", without apps that others share with the owner. */
const ownedApps = (answer: unknown) =>
  listIn(answer, 'apps')
    .map(asRecord)
    .filter((app) => (app.access_role || app._access_role || 'owner') === 'owner');

export function readNamed(entry: unknown): Named {
  const { id, name } = asRecord(entry);
  return { id: asText(id), name: asText(name) || asText(id) };
}
