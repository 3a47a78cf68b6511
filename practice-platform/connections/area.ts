import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { openDrive } from './drive.ts';
import { facebookRoutes } from './facebook.ts';
import { mailboxRoutes } from './mailboxes.ts';
import { makeRoutes } from './make-report.ts';
import { openSocialAccounts, socialRoutes } from './social-accounts.ts';
import { openWhatsAppNumbers, whatsAppNumberRoutes } from './whatsapp-numbers.ts';

export function open({ accounts, businesses, connections, errands, shared }: Ground) {
  const { setDrive, routes } = openDrive(accounts, connections);
  const modes = ['on', 'off', 'expired', 'partner'] as const;
  return {
    routes: {
      ...routes,
      ...whatsAppNumberRoutes(accounts, shared(openWhatsAppNumbers)),
      ...mailboxRoutes(accounts, connections),
      ...socialRoutes(businesses, errands, shared(openSocialAccounts)),
      ...facebookRoutes(accounts, connections),
      ...makeRoutes(connections),
      'POST /control/drive': onPress(({ mode }) => setDrive(modes.find((one) => one === mode) ?? 'on')),
    },
    controls: { setDrive, addManyConnectors: connections.addManyConnectors },
    section: () => html`
      <h2>Google Drive</h2>
      <form method="post" action="/control/drive">
        ${modes.map((mode) => html`<button name="mode" value="${mode}">${mode}</button> `)}
      </form>
    `,
  } satisfies Area;
}
