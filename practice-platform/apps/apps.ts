// An owner's apps. The list takes the short-lived token, the pictures take the session.
import type { Accounts } from '../accounts/accounts.ts';
import { sampleFile } from '../media/sample-files.ts';
import { html, page } from '../server/page.ts';
import { businessOf, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { AppStore } from './app-store.ts';

/** An app's id says how its picture is served, as a sample file's name does ("4mib", "elsewhere", "stalled"); "drawing" is an SVG. */
export function appRoutes(
  { accountOf, bearerAccountOf }: Accounts,
  { appsOf }: AppStore,
  elsewhere: string,
): Routes {
  function preview(call: Call) {
    const { id: ownerId } = accountOf(call);
    const app = [...appsOf(ownerId), ...appsOf(ownerId, 'business-garden')].find(
      ({ id }) => id === call.ids.app,
    );
    if (!app) throw new Refusal(404, 'App not found');
    return page(app.name ?? app.id, html`<p>${app.tagline ?? app.description ?? ''}</p>`);
  }

  return {
    'GET /api/apps': (call) => ({ body: appsOf(bearerAccountOf(call).id, businessOf(call.headers)) }),
    'GET /apps/{app}/preview': preview,
    'GET /api/apps/{app}/thumbnail.png': (call) => {
      accountOf(call);
      if (call.ids.app !== 'drawing') return sampleFile(`${call.ids.app}.png`, elsewhere);
      return {
        headers: { 'content-type': 'image/svg+xml' },
        body: '<svg xmlns="http://www.w3.org/2000/svg"/>',
      };
    },
  };
}
