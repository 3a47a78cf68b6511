import { openSocialAccounts } from '../connections/social-accounts.ts';
import { openWhatsAppNumbers } from '../connections/whatsapp-numbers.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { matrixRoutes } from './matrix.ts';
import { openSystemGrants } from './system-grants.ts';

export function open({ accounts, businesses, connections, shared }: Ground) {
  const [social, numbers] = [shared(openSocialAccounts), shared(openWhatsAppNumbers)];
  const { routes, passOn } = openSystemGrants(accounts);
  return {
    routes: {
      ...matrixRoutes(businesses, connections, social, numbers),
      ...routes,
      'POST /control/pass-on': onPress(({ name = '', phone = '' }) => passOn(name, phone)),
    },
    controls: { passOn },
    section: () => html`
      <h2>Permission to edit an app</h2>
      <form method="post" action="/control/pass-on">
        The last one who got it passes it on to <input name="name" placeholder="Name" required />
        <input name="phone" placeholder="Phone" required />
        <button>Pass on</button>
      </form>
    `,
  } satisfies Area;
}
