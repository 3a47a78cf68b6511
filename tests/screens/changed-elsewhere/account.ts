import { expect } from 'vitest';
import { openScreen, openTab, press } from '../../support/screens.ts';
import { elsewhere, type Area } from './area.ts';

const BASE = '/api/auth';
const SENDER = '/api/apps/{app}/email-provider';

export const account: Area = {
  places: [
    {
      name: 'what a workspace is for, and its name',
      sends: `PUT ${BASE}/workspace`,
      async open(app) {
        const box = await openScreen(app, 'workspace');
        await expect.poll(() => box.getByRole('textbox').first().inputValue()).not.toBe('');
        await box.getByRole('textbox').nth(1).fill('Bread and cakes');
      },
      change: async (app) =>
        elsewhere(app, 'PUT', `${BASE}/workspace`, {
          ...(await elsewhere(app, 'GET', `${BASE}/workspace`)),
          name: 'Dana & Co',
        }),
      press: (app) => press(app, 'Save'),
      holds: { read: (app) => elsewhere(app, 'GET', `${BASE}/workspace`), both: { name: 'Dana & Co' } },
    },
    {
      name: 'the setup of a domain that sends, half done',
      sends: `PUT ${SENDER}/onboarding`,
      async open(app) {
        const box = await openScreen(app, 'profile');
        await openTab(app, 'email');
        await box.getByText('Advanced: send from a business domain').click();
        await press(app, 'Set up a domain');
        await press(app, 'Continue');
        await box.getByLabel('Business name').fill('Olive Street');
      },
      change: (app) =>
        elsewhere(app, 'PUT', '/api/apps/app-orders/email-provider/onboarding', {
          ...{ delivery_mode: 'custom_domain', profile: { sender_name: 'Front desk' }, consents: {} },
        }),
      press: (app) => press(app, 'Save draft'),
      holds: {
        read: async (app) => (await elsewhere(app, 'GET', '/api/apps/app-orders/email-provider')).onboarding,
        both: { profile: { business_name: 'Olive Street', sender_name: 'Front desk' } },
      },
    },
  ],
  apart: {
    new: [
      ...[
        `POST ${BASE}/api-keys`,
        `POST ${BASE}/mcp-tokens`,
        `POST ${BASE}/support`,
        `POST ${BASE}/data-export`,
      ],
      ...[
        'POST /api/agent-connect/start',
        'POST /api/agent-webhooks/subscriptions',
        'POST /api/system-grants',
      ],
      'POST /api/email-verification/send-code',
    ],
    own: [
      ...[
        'POST /api/email-verification/verify-code',
        `POST ${SENDER}/gmail/activate`,
        `POST ${SENDER}/ses/*`,
      ],
      ...[`POST ${BASE}/log*`, `POST ${BASE}/language`, `POST ${BASE}/mfa/*`, `POST ${BASE}/sessions/*`],
      ...[`PUT ${BASE}/security/settings`, `POST ${BASE}/billing/cancel-subscription`],
      ...['PATCH /api/agent-webhooks/subscriptions/{id}', 'POST /api/agent-webhooks/subscriptions/{id}/*'],
      'POST /api/system-grants/{id}/revoke',
    ],
    fresh: [`POST ${SENDER}/onboarding/complete`, `PUT ${BASE}/profile`, `POST ${BASE}/change-plan`],
    asks: [
      ...[`POST ${BASE}/billing/checkout`, `POST ${BASE}/billing/credit-checkout`],
      ...[`POST ${BASE}/billing/portal`, `POST ${BASE}/billing/track`],
    ],
    otherwise: ['POST /api/mcp', 'PUT /api/practice/piece', 'POST /api/integrations-config/gmail/disconnect'],
  },
};
