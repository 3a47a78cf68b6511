import { route } from '../../../shared/platform-path.ts';
import { newIn, orFound } from '../../shared/unanswered.ts';
import { asList, asNumber, asRecord, asText, readFailure, type ScreenContext } from '../host/index.ts';
import { readOwnedApps } from '../kits/account/index.ts';
import { readApp, type PublicApp } from './public-apps.ts';

export const listApps = async ({ get }: ScreenContext) => asList(await get('/api/apps/public')).map(readApp);

/** Reads a public app. Returns undefined if the app doesn't exist; other failures are thrown. */
export async function findApp({ get }: ScreenContext, slug: string) {
  try {
    return readApp(await get(route`/api/apps/public/${slug}`));
  } catch (failure) {
    if (readFailure(failure).status !== 404) throw failure;
    return undefined;
  }
}

export async function remixApp(ctx: ScreenContext, { id, remix_count: count }: PublicApp) {
  const path = route`/api/apps/${id}/remix`;
  const own = () => readOwnedApps(ctx);
  const before = await own().catch(() => undefined);
  return orFound(
    path,
    async () => {
      const { app, remix_count } = asRecord(await ctx.api('POST', path));
      return { id: asText(asRecord(app).id), remix_count: asNumber(remix_count) };
    },
    async () => {
      const made = await newIn(before, own, () => true)();
      return made && { id: made.id, remix_count: count + 1 };
    },
  );
}

/** The address changes with each update, so that no outdated picture comes from the cache. */
export const screenshotPath = ({ id, updated_date }: PublicApp) =>
  route`/api/apps/${id}/thumbnail.png?v=${updated_date || id}`;

export const logoPath = ({ id }: PublicApp) => route`/api/apps/${id}/logo.png`;

export const editorPath = (id: string) => route`/apps/${id}/editor`;
