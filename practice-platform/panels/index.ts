// Everything the panels beside the chat ask for.
import type { Accounts } from '../accounts/accounts.ts';
import type { Businesses } from '../businesses/businesses.ts';
import type { Connections } from '../connections/connections.ts';
import type { Routes } from '../server/routes.ts';
import type { Server } from '../server/server.ts';
import { agentCardRoutes } from './agent-card.ts';
import { appRoutes } from './apps.ts';
import { composerRoutes } from './composer.ts';
import { mailboxRoutes } from './mailbox.ts';
import { secretRoutes } from './secrets.ts';
import { spendingRoutes, type Plan } from './spending.ts';
import { flowRoutes, goalRoutes, skillRoutes, triggerRoutes } from './standing-work.ts';
import { taskRoutes } from './tasks.ts';
import { whatsAppRoutes, type Phones } from './whatsapp.ts';

export function panelRoutes(
  server: Server,
  accounts: Accounts,
  businesses: Businesses,
  connections: Connections,
  { plan, phones }: { plan: Plan; phones: Phones },
): Routes {
  return {
    ...agentCardRoutes(businesses),
    ...composerRoutes(businesses, connections),
    ...taskRoutes(businesses),
    ...triggerRoutes(businesses),
    ...goalRoutes(businesses),
    ...skillRoutes(businesses),
    ...flowRoutes(businesses),
    ...mailboxRoutes(businesses),
    ...secretRoutes(businesses),
    ...spendingRoutes(accounts, businesses, plan),
    ...whatsAppRoutes(accounts, businesses, phones),
    ...appRoutes(accounts, server.secondAddress),
  };
}
