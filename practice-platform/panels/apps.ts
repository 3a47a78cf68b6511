// An owner's apps. The list takes the short-lived token, the pictures take the session.
import type { AppRecord } from '../../app/src/shared/panel-records.ts';
import type { Accounts } from '../accounts.ts';
import { sampleFile } from '../media/sample-files.ts';
import { timeIn, type Routes } from '../routes.ts';

const appsOf = (owner_id: string): AppRecord[] => [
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

/** An app's id says how its picture is served, as a sample file's name does ("4mib", "elsewhere", "stalled"); "drawing" is an SVG. */
export function appRoutes({ accountOf, bearerAccountOf }: Accounts, elsewhere: string): Routes {
  return {
    'GET /api/apps': (call) => ({ body: appsOf(bearerAccountOf(call).id) }),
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
