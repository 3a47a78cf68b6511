// The list of all apps. The areas of the practice platform (`areas.ts`) get it by `shared(openAppStore)`.
import type { AppRecord } from '../../app/src/shared/records/panel.ts';
import type { Accounts } from '../accounts/accounts.ts';
import { businessOf, Refusal, timeIn, type Call } from '../server/routes.ts';
import type { AppLook } from './app-pictures.ts';

export interface App extends AppRecord {
  preview_url?: string;
  /** The kind of page and the colour that the app's screenshot and logo show. */
  look?: AppLook;
}

/** An app as the routes return it. */
export const recordOf = <Kind extends App>(app: Kind) => ({ ...app, look: undefined });

const bakeryApps = (owner_id: string): App[] => [
  {
    id: 'app-orders',
    name: 'Order ahead',
    tagline: 'Customers order today and pick up tomorrow.',
    subdomain: 'order-ahead',
    published: true,
    published_date: timeIn(-200),
    published_url: 'https://order-ahead.practice.example',
    custom_domain: 'order.rye-and-co.example',
    custom_domain_status: 'active',
    access_role: 'owner',
    owner_id,
    thumbnail: '/api/apps/app-orders/thumbnail.png',
    look: { page: 'shop', color: 0xb0702a },
    updated_date: timeIn(-30),
  },
  {
    id: 'app-shifts',
    name: 'Shift plan',
    tagline: 'Who works when.',
    published: false,
    access_role: 'owner',
    owner_id,
    updated_date: timeIn(-4),
  },
  {
    id: 'app-market',
    name: 'Street market',
    description: 'Stalls and dates for the Friday market.',
    published: false,
    access_role: 'shared',
    owner_id: 'owner-market',
    shared_by_name: 'Rina Adler',
    shared_by_email: 'rina@market.example',
    updated_date: timeIn(-700),
  },
];

const gardenPages = ['board', 'figures', 'calendar', 'list', 'shop'] as const;
const gardenColors = [0x3f7d3a, 0x0f766e, 0xb45309, 0x4f46e5, 0xbe185d, 0x0369a1, 0x9a5b34];

/**
 * The address of a published app. `turn` chooses one of four cases: an active domain, a pending one, only a subdomain,
 * or no address.
 */
const gardenAddress = (name: string, turn: number): Partial<App> | undefined =>
  [
    { subdomain: name, custom_domain: `${name}.levi-garden.example`, custom_domain_status: 'active' },
    { subdomain: name, custom_domain: `${name}.levi-garden.example`, custom_domain_status: 'pending' },
    { subdomain: name },
  ][turn];

const gardenApps = (owner_id: string): App[] =>
  [
    'Planting plan',
    'Quote',
    'Watering log',
    'יומן גינה',
    'Before and after, a gallery for the customer',
  ].flatMap((kind, row) =>
    Array.from({ length: 12 }, (_, index) => ({
      id: `app-garden-${row * 12 + index + 1}`,
      name: `${kind} ${index + 1}`,
      tagline: `For garden number ${index + 1}.`,
      published: index % 3 === 0,
      ...gardenAddress(`${gardenPages[row]}-${index + 1}`, index / 3),
      ...(index % 4 < 3 && {
        thumbnail: true,
        look: { page: gardenPages[row]!, color: gardenColors[(index * 2 + row) % gardenColors.length]! },
      }),
      access_role: 'owner',
      owner_id,
      updated_date: timeIn(-24 * (index * 5 + row + 1)),
    })),
  );

export type AppStore = ReturnType<typeof openAppStore>;

/** Finds an app by its id. Refuses apps that are neither the caller's own nor in the business that the call names. */
export function ownApp({ accountOf }: Accounts, { appsOf, allApps }: AppStore, call: Call, id?: string): App {
  const { id: ownerId } = accountOf(call);
  const app = allApps().find((one) => one.id === id);
  if (!app) throw new Refusal(404, 'App not found');
  if (app.owner_id !== ownerId && !appsOf(ownerId, businessOf(call.headers)).includes(app))
    throw new Refusal(403, 'This is somebody else’s app');
  return app;
}

/** At the start the bakery has three apps, the garden business sixty, and all others none. */
export function openAppStore() {
  const lists = new Map([
    ['owner-dana business-bakery', bakeryApps('owner-dana')],
    ['owner-dana business-garden', gardenApps('owner-dana')],
  ]);
  return {
    /** The stored list itself, not a copy: changes to it are kept. */
    appsOf(ownerId: string, businessId = ''): App[] {
      const key = `${ownerId} ${['', 'default'].includes(businessId) ? 'business-bakery' : businessId}`;
      const list = lists.get(key) ?? [];
      lists.set(key, list);
      return list;
    },
    /** Apps of all owners and businesses. */
    allApps: () => [...lists.values()].flat(),
  };
}
