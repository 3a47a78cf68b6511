// The secrets of each account. Only previews of their values are stored.
import type { CloudSecret } from '../../app/src/shared/records/connection.ts';
import { timeIn } from '../server/routes.ts';

interface SecretUse {
  target_id: string;
  tool: string;
  host: string;
  unattended: boolean;
  created_at: string;
}

export interface Secret extends CloudSecret {
  description: string;
  preview: string;
  agent_ids: string[];
  app_ids: string[];
  revoked: boolean;
  rotated_at?: string;
  /** Newest first. */
  uses: SecretUse[];
}

/** For a short value the preview shows nothing, since even its end would reveal too much. */
export const previewOf = (value: string) => `••••${value.length < 12 ? '' : value.slice(-4)}`;

export const newSecret = (id: string, name: string, more: Partial<Secret>): Secret => ({
  id,
  name,
  description: '',
  preview: previewOf(''),
  agent_ids: [],
  app_ids: [],
  revoked: false,
  uses: [],
  ...more,
});

const used = (target_id: string, tool: string, host: string, hoursAgo: number[]): SecretUse[] =>
  hoursAgo.map((hours) => ({ target_id, tool, host, unattended: hours > 20, created_at: timeIn(-hours) }));

const danasSecrets = (): Secret[] => [
  newSecret('secret-payments', 'PAYMENTS_API_KEY', {
    description: 'Card payments for online orders',
    preview: '••••7Qx2',
    agent_ids: ['agent-ben'],
    app_ids: ['app-orders'],
    rotated_at: timeIn(-24 * 12),
    uses: [
      ...used('app-orders', '', 'api.payments.example', [1, 3]),
      ...used('agent-ben', 'http_request', 'api.payments.example', [6, 30, 54, 78]),
    ],
  }),
  newSecret('secret-user', 'northside_user', {
    description: 'Sign-in at Northside Mill',
    agent_ids: ['agent-maya'],
    uses: used('agent-maya', 'browser_fill', 'shop.northside.example', [50]),
  }),
  newSecret('secret-pass', 'northside_pass', {
    description: 'Sign-in at Northside Mill',
    agent_ids: ['agent-maya'],
    uses: used('agent-maya', 'browser_fill', 'shop.northside.example', [50]),
  }),
  newSecret('secret-courier', 'COURIER_TOKEN', {
    description: 'חברת השליחויות הקודמת',
    preview: '••••91fd',
    revoked: true,
  }),
  // a login whose two secrets are shared with different agents
  newSecret('secret-boxes-user', 'boxes-direct_user', {
    description: 'Sign-in at Boxes Direct',
    agent_ids: ['agent-maya'],
  }),
  newSecret('secret-boxes-pass', 'boxes-direct_pass', {
    description: 'Sign-in at Boxes Direct',
    agent_ids: ['agent-maya', 'agent-ben'],
  }),
  // a login that wasn't saved in the panel of logins
  newSecret('secret-crm-email', 'crm_email', { description: 'Wholesale customers' }),
  newSecret('secret-crm-password', 'crm_password', { description: 'Wholesale customers' }),
];

export function openSecretStore() {
  const libraries = new Map([['owner-dana', danasSecrets()]]);
  return {
    /** The stored list itself, not a copy: changes to it are kept. */
    secretsOf(ownerId: string): Secret[] {
      const library = libraries.get(ownerId) ?? [];
      libraries.set(ownerId, library);
      return library;
    },
    everySecret: () => [...libraries.values()].flat(),
  };
}
