import { openContracts } from '../../support/contracts.ts';
import type { Journey } from '../../support/journey.ts';
import { press } from '../../support/screens.ts';
import { elsewhere, type Area } from './area.ts';

const BASE = '/api/contracts';
const ONE = `${BASE}/envelopes/{id}`;
const SPACE = `${BASE}/workspaces/{wid}`;

async function webhookOf(app: Journey) {
  const [{ id }] = await elsewhere(app, 'GET', `${BASE}/workspaces`);
  return `${BASE}/workspaces/${id}/webhook`;
}

export const contracts: Area = {
  places: [
    {
      name: 'what another system is told of a signature, and where',
      sends: `PUT ${SPACE}/webhook`,
      async open(app) {
        const { screen } = await openContracts(app);
        await screen.getByLabel('Tools and settings').selectOption('integrations');
        await screen.getByLabel(/^Also send names/).check();
      },
      change: async (app) =>
        elsewhere(app, 'PUT', await webhookOf(app), { url: 'https://crm.example/hook', enabled: false }),
      press: (app) => press(app, 'Save integration'),
      holds: {
        read: async (app) => elsewhere(app, 'GET', await webhookOf(app)),
        both: { url: 'https://crm.example/hook', include_values: true },
      },
    },
  ],
  apart: {
    new: [
      ...[
        `POST ${BASE}/workspaces`,
        `POST ${SPACE}/api-keys`,
        `POST ${SPACE}/assets/{kind}`,
        `POST ${SPACE}/clauses`,
      ],
      ...[`POST ${SPACE}/compose`, `POST ${SPACE}/envelopes`, `POST ${SPACE}/files`, `POST ${SPACE}/members`],
      ...[`POST ${SPACE}/option-list*`, `POST ${SPACE}/templates`, `POST ${ONE}/signing-link`],
    ],
    own: [
      ...[`POST ${ONE}/archive`, `POST ${ONE}/void`, `POST ${ONE}/remind`, `PUT ${ONE}/reminder-schedule`],
      ...[`POST ${ONE}/recipients/{recipient}/remind`, `POST ${ONE}/deliveries/{delivery}/retry`],
      ...[`POST ${ONE}/change-requests/{request}/resolve`, `POST ${BASE}/templates/{id}/archive`],
      ...[`POST ${SPACE}/bulk-actions`],
    ],
    version: [
      ...[`POST ${ONE}/send`, `PUT ${ONE}/lifecycle`, `PUT ${ONE}/management`, `PUT ${ONE}/signing-password`],
      ...[
        `PUT ${BASE}/templates/*`,
        `POST ${BASE}/templates/{id}/bulk`,
        `PUT ${SPACE}/assets/{kind}/{asset}`,
      ],
      ...[`PUT ${SPACE}/clauses/{id}`, `PUT ${SPACE}/option-lists/{id}`, `PUT ${SPACE}/envelopes/{id}`],
      `PUT ${SPACE}/delivery-defaults`,
    ],
    asks: [
      ...[`POST ${ONE}/analysis`, `POST ${ONE}/copy`, `POST ${BASE}/files/{file}/field-suggestions`],
      ...[`POST ${BASE}/templates/{id}/bulk-preview`, `POST ${SPACE}/mail-preview`, `POST ${SPACE}/validate`],
      `POST ${SPACE}/evidence.zip`,
    ],
    otherwise: ['POST /api/contracts-public/*', `POST ${BASE}/v1/templates/{id}/envelopes`],
  },
};
