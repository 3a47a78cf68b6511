// An account's Google Drive with its folders, three levels deep.
import type { Accounts } from '../accounts/accounts.ts';
import { Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Connections } from './connections.ts';

const folders: Record<string, string[]> = {
  '': ['Photos', 'Recipes', 'Suppliers', 'הנהלת חשבונות'],
  Photos: ['Bread', 'Cakes', 'Shop front'],
  Cakes: ['Birthdays', 'Weddings'],
  Recipes: ['Bread recipes', 'Cake recipes'],
  Suppliers: ['Northside Mill', 'Boxes Direct'],
  'Northside Mill': ['Invoices 2025', 'Invoices 2026'],
  'הנהלת חשבונות': ['2025', '2026'],
};

const idOf = (name: string) => `folder-${name.toLowerCase().replaceAll(' ', '-')}`;

const modes = {
  on: { enabled: true, needs_reconnect: false, lane: 'native' },
  off: { enabled: false },
  expired: { connected: false, needs_reconnect: true, last_error: 'Google Drive token refresh failed' },
  partner: { lane: 'composio' },
};

export function openDrive({ accountOf }: Accounts, { store, beginSignIn }: Connections) {
  const drive = (call: Call) => store.providersOf(accountOf(call).id).google_drive!;
  const status = (call: Call) => ({ body: { configured: true, enabled: true, ...drive(call) } });

  const routes: Routes = {
    'GET /api/connections/google-drive/status': status,
    'GET /api/connections/google-drive/oauth/url': (call) => {
      if (drive(call).enabled === false) throw new Refusal(403, 'Google Drive connector is disabled');
      return { body: { url: beginSignIn(call, 'google_drive') } };
    },
    'POST /api/connections/google-drive/disconnect': (call) => {
      drive(call).connected = false;
      return status(call);
    },
    'GET /api/connections/google-drive/folders': (call) => {
      if (!drive(call).connected) throw new Refusal(409, 'Google Drive is not connected');
      const parent = call.query.get('parent') ?? '';
      const name = Object.keys(folders).find((one) => one && idOf(one) === parent) ?? '';
      const found = parent && !name ? [] : folders[name]!;
      return { body: { folders: found.map((one) => ({ id: idOf(one), name: one })) } };
    },
  };
  return {
    routes,
    /**
     * Sets the first practice owner's Google Drive: working, switched off, with an expired sign-in, or connected
     * through the outside service that also connects most other apps.
     */
    setDrive: (mode: keyof typeof modes) =>
      void Object.assign(store.providersOf('owner-dana').google_drive!, modes[mode]),
  };
}
