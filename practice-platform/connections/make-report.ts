// Tells whether the platform can already run an owner's scenarios from the service “Make”. Each verdict has an example.
import { Refusal, type Routes } from '../server/routes.ts';
import type { Connections } from './connections.ts';

const fine = (app: string) => ({ app, status: 'core', maps_to: '' });

const report = {
  totals: { full: 2, partial: 1, manual: 1, errors: 1, migratable_pct: 62.5, truncated: 3 },
  scenarios: [
    {
      name: 'New order to the kitchen',
      active: true,
      verdict: 'full',
      modules: ['Shopify', 'Slack'].map(fine),
    },
    {
      name: 'שליחת חשבוניות',
      active: true,
      verdict: 'partial',
      modules: [
        fine('Gmail'),
        { app: 'Invoices', status: 'connect', maps_to: 'Connect Invoices here first.' },
      ],
    },
    {
      name: 'Weekly stock list',
      active: false,
      verdict: 'manual',
      modules: [
        fine('Google Sheets'),
        { app: 'FTP', status: 'missing', maps_to: 'Let an agent upload the file with the browser.' },
      ],
    },
    { name: 'Old newsletter', active: false, verdict: 'error', error: 'Scenario not readable', modules: [] },
    {
      name: 'Everything after a wedding order',
      active: true,
      verdict: 'full',
      modules: Array.from({ length: 20 }, (_, at) => fine(['Gmail', 'Calendar', 'Slack', 'Sheets'][at % 4]!)),
    },
  ],
  webhooks: {
    count: 2,
    maps_to: 'Agent webhooks do the same.',
    items: [
      {
        name: 'Order form',
        callers: [
          { kind: 'Website', value: 'order-ahead.practice.example', count: 3, hint: 'Settings → Form' },
        ],
      },
      { name: 'Card reader', callers: [], callers_error: 'not readable' },
    ],
  },
  datastores: { count: 1, maps_to: 'A table of an app does the same.' },
  make_connections: [{ app: 'Gmail' }, { app: 'Shopify' }, { app: 'FTP' }],
  inventory_notes: ['Teams could not be read'],
};

export const makeRoutes = ({ instancesOf }: Connections): Routes => ({
  'GET /api/connections/make/migration-report': (call) => {
    if (!instancesOf(call, 'make').length)
      throw new Refusal(409, "Make isn't connected yet — connect it on this page first.");
    return { body: report };
  },
});
