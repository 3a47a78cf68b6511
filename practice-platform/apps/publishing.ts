// Changes an app's record and subdomain, and publishes it.
import type { Accounts } from '../accounts/accounts.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import type { Contents } from './app-contents.ts';
import { ownApp, recordOf, type App, type AppStore } from './app-store.ts';

/** A subdomain that belongs to somebody else. */
const TAKEN = 'bread';

export function publishingRoutes(
  accounts: Accounts,
  store: AppStore,
  contentsOf: (app: App) => Contents,
): Routes {
  const appOf = (call: Call) => ownApp(accounts, store, call, call.ids.app);

  return {
    'GET /api/apps/{app}': (call) => ({ body: recordOf(appOf(call)) }),
    'GET /api/apps/{app}/publish-status': (call) => {
      const { published } = contentsOf(appOf(call));
      return { body: { published: !!published, version: published?.version } };
    },
    'POST /api/apps/{app}/subdomain': (call) => {
      const app = appOf(call);
      const subdomain = asText(call.body.subdomain);
      if (!/^[a-z\d][a-z\d-]{1,40}$/.test(subdomain))
        throw new Refusal(422, 'A subdomain has at least two letters or digits, and no blanks.');
      if (subdomain === TAKEN || store.allApps().some((one) => one !== app && one.subdomain === subdomain))
        throw new Refusal(409, 'This subdomain is taken. Try another one.');
      app.subdomain = subdomain;
      return { body: { subdomain } };
    },
    'POST /api/apps/{app}/publish': (call) => {
      const app = appOf(call);
      const contents = contentsOf(app);
      const version = (contents.published?.version ?? 0) + 1;
      contents.published = { version, files: new Map(contents.files) };
      Object.assign(app, { published: true, published_date: timeNow() });
      return { body: { version } };
    },
  };
}
