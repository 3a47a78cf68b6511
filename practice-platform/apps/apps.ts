// An owner's apps, and pictures of all apps. The list of apps accepts only the short-lived token that the app requests
// with its session (`bearerAccountOf`).
import type { Accounts } from '../accounts/accounts.ts';
import { sampleFile } from '../media/sample-files.ts';
import { html, page } from '../server/page.ts';
import { businessOf, Refusal, type Call, type Reply, type Routes } from '../server/routes.ts';
import { drawnApp, type Contents } from './app-contents.ts';
import { logo, screenshot } from './app-pictures.ts';
import { recordOf, type App, type AppStore } from './app-store.ts';

export function appRoutes(
  { accountOf, bearerAccountOf }: Accounts,
  { appsOf, allApps }: AppStore,
  contentsOf: (app: App) => Contents,
  publicApps: App[],
  elsewhere: string,
): Routes {
  const appOf = ({ ids }: Call) => [...allApps(), ...publicApps].find(({ id }) => id === ids.app);

  function preview(call: Call) {
    const app = appOf(call);
    if (!app) throw new Refusal(404, 'App not found');
    if (!publicApps.includes(app)) {
      const { id: ownerId } = accountOf(call);
      const isTheirs = app.owner_id === ownerId || appsOf(ownerId).includes(app);
      if (!isTheirs) throw new Refusal(404, 'App not found');
      return drawnApp(app, contentsOf(app).files);
    }
    return page(app.name ?? app.id, html`<p>${app.tagline ?? app.description ?? ''}</p>`);
  }

  /** Open to everybody. Shows an owner's app as it was last published, but only the description of a gallery's app. */
  function live(call: Call) {
    const app = appOf(call);
    if (app && publicApps.includes(app)) return preview(call);
    const published = app && contentsOf(app).published;
    if (!published) throw new Refusal(404, 'App not found');
    return drawnApp(app, published.files);
  }

  /** Sends an app's picture. An id that no app has is taken as the name of a sample file; "drawing" gives an SVG. */
  const picture =
    (paint: typeof screenshot) =>
    (call: Call): Reply => {
      accountOf(call);
      const app = appOf(call);
      if (app?.look) return { headers: { 'content-type': 'image/png' }, body: paint(app.look) };
      if (app) throw new Refusal(404, 'The app has no such picture');
      if (call.ids.app !== 'drawing') return sampleFile(`${call.ids.app}.png`, elsewhere);
      return {
        headers: { 'content-type': 'image/svg+xml' },
        body: '<svg xmlns="http://www.w3.org/2000/svg"/>',
      };
    };

  return {
    'GET /api/apps': (call) => ({
      body: appsOf(bearerAccountOf(call).id, businessOf(call.headers)).map(recordOf),
    }),
    'GET /api/apps/my-apps': (call) => {
      const { id } = accountOf(call);
      const own = appsOf(id, businessOf(call.headers)).filter(({ owner_id }) => owner_id === id);
      return { body: { apps: own.map(recordOf) } };
    },
    'GET /apps/{app}/preview': preview,
    'GET /p/{app}': live,
    'GET /my-apps': (call) => {
      const { id } = accountOf(call);
      const names = allApps().flatMap((app) =>
        app.owner_id === id ? html`<li>${app.name ?? app.id}</li>` : [],
      );
      return page(
        'My Apps',
        html`<ul>
          ${names}
        </ul>`,
      );
    },
    'GET /api/apps/{app}/thumbnail.png': picture(screenshot),
    'GET /api/apps/{app}/logo.png': picture(logo),
  };
}
