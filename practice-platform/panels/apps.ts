// An owner's apps. The list takes the short-lived token, the pictures take the session.
import type { AppRecord } from '../../app/src/shared/records/panel.ts';
import type { Accounts } from '../accounts/accounts.ts';
import { sampleFile } from '../media/sample-files.ts';
import { html, page } from '../server/page.ts';
import { businessOf, Refusal, timeIn, type Call, type Routes } from '../server/routes.ts';

const bakeryApps = (owner_id: string): AppRecord[] => [
  {
    id: 'app-orders',
    name: 'Order ahead',
    tagline: 'Customers order today and collect tomorrow.',
    subdomain: 'order-ahead',
    published: true,
    published_date: timeIn(-200),
    published_url: 'https://order-ahead.practice.example',
    access_role: 'owner',
    owner_id,
    thumbnail: '/api/apps/app-orders/thumbnail.png',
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
    description: 'The stalls and dates of the Friday market.',
    published: false,
    access_role: 'shared',
    owner_id: 'owner-market',
    shared_by_name: 'Rina Adler',
    shared_by_email: 'rina@market.example',
    updated_date: timeIn(-700),
  },
];

const gardenApps = (owner_id: string): AppRecord[] =>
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
      access_role: 'owner',
      owner_id,
      updated_date: timeIn(-24 * (index * 5 + row + 1)),
    })),
  );

/** The bakery has three apps, the garden sixty, every other business none. */
function appsOf(ownerId: string, businessId = 'default'): AppRecord[] {
  if (ownerId !== 'owner-dana') return [];
  if (businessId === 'business-garden') return gardenApps(ownerId);
  return ['', 'default', 'business-bakery'].includes(businessId) ? bakeryApps(ownerId) : [];
}

/** An app's id says how its picture is served, as a sample file's name does ("4mib", "elsewhere", "stalled"); "drawing" is an SVG. */
export function appRoutes({ accountOf, bearerAccountOf }: Accounts, elsewhere: string): Routes {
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
