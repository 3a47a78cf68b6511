import type { Journey } from '../../support/journey.ts';
import { openAgent } from '../../support/chat.ts';
import { elsewhere, type Area } from './area.ts';

const BASE = '/api/agents';
const BEN = `${BASE}/agent-ben`;
const card = ({ page }: Journey) => page.locator('#agent-drawer');

export const agents: Area = {
  places: [
    {
      name: 'an agent’s name, and its role',
      sends: `PUT ${BASE}/{agent}`,
      async open(app) {
        await openAgent(app, 'agent-ben');
        await app.page.getByRole('button', { name: 'Agent card', exact: true }).click();
        await card(app).getByLabel('Name').fill('Benny');
      },
      change: (app) => elsewhere(app, 'PUT', BEN, { role: 'Invoices' }),
      press: (app) => card(app).getByRole('button', { name: 'Save', exact: true }).click(),
      holds: { read: (app) => elsewhere(app, 'GET', BEN), both: { name: 'Benny', role: 'Invoices' } },
    },
  ],
  apart: {
    new: [
      ...[`POST ${BASE}`, `POST ${BASE}/businesses`, `POST ${BASE}/flows`, `POST ${BASE}/{agent}/flows`],
      ...[
        `POST ${BASE}/org-goals`,
        `POST ${BASE}/{agent}/goals`,
        `POST ${BASE}/skills`,
        `POST ${BASE}/spin-up-team`,
      ],
      ...[`POST ${BASE}/{agent}/tasks`, `POST ${BASE}/{agent}/triggers`, `POST ${BASE}/flows/{id}/steps`],
      ...[`POST ${BASE}/{agent}/chat*`, `POST ${BASE}/{agent}/attach`, `POST ${BASE}/{agent}/mailbox/send`],
      `POST ${BASE}/auto-approve-rules`,
    ],
    own: [
      ...[`POST ${BASE}/approvals/{id}/{decision}`, `POST ${BASE}/{agent}/action-requests/*`],
      ...[`PUT ${BASE}/budgets`, `PUT ${BASE}/identity-settings`, `PUT ${BASE}/work-mode`],
      ...[`PATCH ${BASE}/businesses/*`, `PUT ${BASE}/businesses/*`, `POST ${BASE}/business-number`],
      ...[`POST ${BASE}/business-systems/*`, `PUT ${BASE}/business-systems/*`, `PATCH ${BASE}/mailbox/{id}`],
      ...[
        `PUT ${BASE}/flows/{id}`,
        `POST ${BASE}/skills/{id}/run`,
        `POST ${BASE}/{agent}/goals/{id}/run-now`,
      ],
      ...[
        `PUT ${BASE}/{agent}/tasks/{id}`,
        `POST ${BASE}/{agent}/tasks/{id}/*`,
        `POST ${BASE}/tasks/{id}/reactivate`,
      ],
      ...[`POST ${BASE}/{agent}/triggers/{id}/run-now`, `PUT ${BASE}/{agent}/manager`],
      ...[`PUT ${BASE}/{agent}/model-choice`, `PATCH ${BASE}/{agent}/conversations/{conversation}`],
      ...[
        `POST ${BASE}/{agent}/conversations/*`,
        `POST ${BASE}/{agent}/runs/*`,
        `POST ${BASE}/{agent}/browser/*`,
      ],
      ...[`POST ${BASE}/{agent}/whatsapp/link-owner`, `POST ${BASE}/whatsapp/*`],
      `POST ${BASE}/agent-tandrel/runs/{run}/cancel`,
      'POST /api/tandrel/*',
    ],
    fresh: [
      ...[`PUT ${BASE}/sidebar-layout`, `PUT ${BASE}/sidebar-groups`, `PUT ${BASE}/approval-notify-prefs`],
      ...[
        `PUT ${BASE}/{agent}/goals/{id}`,
        `PUT ${BASE}/skills/{id}`,
        `POST ${BASE}/{agent}/social-accounts`,
      ],
      `POST ${BASE}/permissions-matrix`,
    ],
    asks: [
      ...[
        `POST ${BASE}/core/*`,
        `POST ${BASE}/generate`,
        `POST ${BASE}/manager`,
        `POST ${BASE}/setup-wizard/*`,
      ],
    ],
    otherwise: [
      ...[`PATCH ${BASE}/flows/{id}`, `PATCH ${BASE}/org-goals/{id}`, `PATCH ${BASE}/skills/{id}`],
      ...[
        `PATCH ${BASE}/{agent}/flows/{id}`,
        `PUT ${BASE}/{agent}/flows/{id}`,
        `PATCH ${BASE}/{agent}/goals/{id}`,
      ],
      ...[`PATCH ${BASE}/{agent}/tasks/{id}`, `PATCH ${BASE}/{agent}/triggers/{id}`],
      ...[`PUT ${BASE}/{agent}/triggers/{id}`, 'POST /api/agent-screens*', 'PATCH /api/agent-screens/{id}'],
      ...['PUT /api/agent-screens/{id}', 'POST /api/desktop/*'],
    ],
  },
};
