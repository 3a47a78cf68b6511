import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import type { Routes } from '../server/routes.ts';

export function open({ accounts: { accountOf } }: Ground) {
  const kept = new Map<string, object>([
    [
      'owner-dana',
      {
        name: 'Olive Street',
        description: 'A bakery and two gardens, run by one family.',
        billing_email: 'books@practice.example',
        logo_url: '/api/apps/app-orders/logo.png',
        region: 'eu',
      },
    ],
  ]);
  const atStart = { name: '', description: '', billing_email: '', region: 'eu' };
  const routes: Routes = {
    'GET /api/auth/workspace': (call) => ({ body: kept.get(accountOf(call).id) ?? atStart }),
    // Replaces everything that is stored about the account's workspace: fields that aren't sent are gone.
    'PUT /api/auth/workspace': (call) => {
      kept.set(accountOf(call).id, call.body);
      return { body: call.body };
    },
  };
  return { routes } satisfies Area;
}
