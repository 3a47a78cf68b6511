// All systems (apps) of an account with their numbers of visitors, and who else may use each of them.
import { randomUUID } from 'node:crypto';
import { practiceAccounts } from '../accounts/accounts.ts';
import { openAppStore, type App } from '../apps/app-store.ts';
import type { Ground } from '../ground.ts';
import { openOutbox } from '../outbox/outbox.ts';
import type { Area } from '../server/area.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';

interface Collaborator {
  id: string;
  email: string;
  role: string;
  status: string;
}

/**
 * Invents an app's numbers of visitors. They are always the same, so that the app's row doesn't change between reads.
 */
function visitorsOf({ id, published }: App) {
  const seed = [...id].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 9973, 7);
  const day = published ? seed % 240 : 0;
  return {
    visitors_24h: day,
    visitors_7d: day * 6 + (seed % 5) * Number(day > 0),
    visitors_30d: day * 27 + (seed % 90) * Number(day > 0),
    online_now: day > 60 ? seed % 9 : 0,
  };
}

export function open({ server, accounts: { accountOf }, businesses, shared }: Ground) {
  const { appsOf } = shared(openAppStore);
  const outbox = shared(openOutbox);
  const sharing = new Map<string, { people: Collaborator[]; link: { enabled: boolean; url: string } }>([
    [
      'app-orders',
      {
        people: [
          { id: 'person-noa', email: 'noa@practice.example', role: 'editor', status: 'active' },
          { id: 'person-mill', email: 'office@mill.example', role: 'viewer', status: 'pending' },
        ],
        link: { enabled: false, url: '' },
      },
    ],
    [
      'app-market',
      {
        people: [{ id: 'person-dana', email: 'dana@practice.example', role: 'editor', status: 'active' }],
        link: { enabled: false, url: '' },
      },
    ],
  ]);
  /** How many invented apps follow the account's own ones, so that a test gets a long list. */
  let extra = 0;

  function systemsOf(call: Call): App[] {
    const { id } = accountOf(call);
    const own = businesses.ownBusinesses(call).flatMap((business) => appsOf(id, business.id));
    const added = Array.from({ length: extra }, (_, index) => ({
      id: `app-extra-${index + 1}`,
      name: `Price list ${index + 1}`,
      tagline: `For customer number ${index + 1}.`,
      published: index % 2 === 0,
      owner_id: id,
    }));
    return [...new Set(own), ...added];
  }

  function sharingOf(id: string) {
    const own = sharing.get(id) ?? { people: [], link: { enabled: false, url: '' } };
    sharing.set(id, own);
    return own;
  }

  function described(app: App) {
    const { people } = sharingOf(app.id);
    const active = people.filter(({ status }) => status === 'active').length;
    const { id, name, tagline, description, published, published_url, access_role } = app;
    return {
      ...{ id, name, tagline, description, published, access_role },
      published_url: published ? published_url || `https://${id}.practice.example` : '',
      ...visitorsOf(app),
      shared_with: active,
      shared_pending: people.length - active,
    };
  }

  function systemOf(call: Call): App {
    const found = systemsOf(call).find(({ id }) => id === call.ids.app);
    if (!found) throw new Refusal(404, 'System not found');
    return found;
  }

  const isOwn = (call: Call, { owner_id }: App) => owner_id === accountOf(call).id;

  function managed(call: Call) {
    const app = systemOf(call);
    if (!isOwn(call, app)) throw new Refusal(403, 'Only the owner can share this');
    return { app, own: sharingOf(app.id) };
  }

  function personOf(call: Call) {
    const { own } = managed(call);
    const person = own.people.find(({ id }) => id === call.ids.person);
    if (!person) throw new Refusal(404, 'Collaborator not found');
    return { own, person };
  }

  const routes: Routes = {
    'GET /api/apps/systems-dashboard': (call) => {
      const systems = systemsOf(call).map(described);
      const sum = (read: (system: (typeof systems)[number]) => number) =>
        systems.reduce((total, system) => total + read(system), 0);
      return {
        body: {
          systems,
          summary: {
            total_systems: systems.length,
            published_systems: systems.filter(({ published }) => published).length,
            visitors_30d: sum(({ visitors_30d }) => visitors_30d),
            online_now: sum(({ online_now }) => online_now),
          },
        },
      };
    },
    'GET /api/apps/{app}/share': (call) => {
      const app = systemOf(call);
      const { people, link } = sharingOf(app.id);
      const owner = practiceAccounts.find(({ id }) => id === app.owner_id);
      return {
        body: {
          can_manage: isOwn(call, app),
          owner: { email: owner?.email ?? 'rina@market.example' },
          collaborators: people,
          invite_link: link,
        },
      };
    },
    'POST /api/apps/{app}/share/collaborators': (call) => {
      const { app, own } = managed(call);
      const email = asText(call.body.email).toLowerCase();
      if (!/^[^@\s]+@[^@\s]+\.[^@\s]+$/.test(email)) throw new Refusal(400, 'Enter a valid email address');
      if (email === accountOf(call).email) throw new Refusal(400, 'You are already the owner');
      own.people = own.people.filter((person) => person.email !== email);
      own.people.push({ id: randomUUID(), email, role: asText(call.body.role), status: 'pending' });
      outbox.send(email, `An invitation to “${app.name ?? app.id}”`);
      return { body: { collaborators: own.people, email_sent: true } };
    },
    'PATCH /api/apps/{app}/share/collaborators/{person}': (call) => {
      const { own, person } = personOf(call);
      person.role = asText(call.body.role);
      return { body: { collaborators: own.people } };
    },
    'DELETE /api/apps/{app}/share/collaborators/{person}': (call) => {
      const { own, person } = personOf(call);
      own.people = own.people.filter((one) => one !== person);
      return { body: { collaborators: own.people } };
    },
    'POST /api/apps/{app}/share/link': (call) => {
      const { own } = managed(call);
      const enabled = call.body.enabled === true;
      own.link = { enabled, url: enabled ? `${server.address}/join/${randomUUID()}` : '' };
      return { body: { invite_link: own.link } };
    },
  };
  const controls = { addSystems: (count: number) => void (extra = count) };
  return { routes, controls } satisfies Area;
}
