import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { timeNow } from '../server/routes.ts';
import { openSecretStore } from './secret-store.ts';
import { secretRoutes } from './secrets.ts';

export function open({ accounts, shared }: Ground) {
  const { secretsOf, everySecret } = shared(openSecretStore);

  /** Every agent and app uses, once, each secret that it may use. */
  function useSecrets() {
    for (const { revoked, agent_ids, app_ids, uses } of everySecret()) {
      if (revoked) continue;
      for (const target_id of [...agent_ids, ...app_ids]) {
        const tool = agent_ids.includes(target_id) ? 'secret_get' : '';
        uses.unshift({ target_id, tool, host: '', unattended: false, created_at: timeNow() });
      }
    }
  }

  const section = () => html`
    <h2>Secrets</h2>
    <form method="post" action="/control/use-secrets">
      <button>Let agents and apps use the secrets shared with them</button>
    </form>
  `;

  const routes = { ...secretRoutes(accounts, secretsOf), 'POST /control/use-secrets': onPress(useSecrets) };
  return { routes, controls: { useSecrets }, section } satisfies Area;
}
