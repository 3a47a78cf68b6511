// Public apps: their list, their pages, and copying them for an owner.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import { html, page } from '../server/page.ts';
import { businessOf, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { recordOf, type App, type AppStore } from './app-store.ts';
import type { PublicApp } from './public-apps.ts';

/** `elsewhere` is the platform's second address. Published apps are shown there, where browsers send no session. */
export function galleryRoutes(
  { accountOf }: Accounts,
  { appsOf }: AppStore,
  publicApps: PublicApp[],
  elsewhere: string,
): Routes {
  const listed = (app: PublicApp) => ({
    ...recordOf(app),
    logo: !!app.look,
    published_url: app.published ? `${elsewhere}/gallery/live/${app.slug}` : null,
  });

  function named(name: string | undefined) {
    const app = publicApps.find(({ id, slug }) => name === slug || name === id);
    if (!app) throw new Refusal(404, 'App not found');
    return app;
  }

  function remix(call: Call) {
    const { id: owner_id } = accountOf(call);
    const source = named(call.ids.app);
    if (!source.remixable) throw new Refusal(409, 'The maker of this app doesn’t allow remixes.');
    const { name, tagline, description, look } = source;
    const app: App = {
      id: `app-${randomUUID().slice(0, 8)}`,
      name: `${name} (remix)`,
      tagline,
      description,
      look,
      thumbnail: !!look,
      published: false,
      access_role: 'owner',
      owner_id,
      updated_date: timeNow(),
    };
    appsOf(owner_id, businessOf(call.headers)).unshift(app);
    return { body: { app: recordOf(app), remix_count: ++source.remix_count } };
  }

  function website({ ids }: Call) {
    const { name = '', tagline = '' } = named(ids.path?.split('/').at(-1));
    return page(name, html`<p>${tagline}</p>`);
  }

  return {
    'GET /api/apps/public': () => ({ body: publicApps.map(listed) }),
    'GET /api/apps/public/{slug}': ({ ids }) => ({ body: listed(named(ids.slug)) }),
    'POST /api/apps/{app}/remix': remix,
    'GET /gallery/{path*}': website,
  };
}
