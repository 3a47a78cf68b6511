import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { Refusal, timeNow, type Routes } from '../server/routes.ts';
import { openSecretStore } from './secret-store.ts';
import { secretRoutes } from './secrets.ts';

export function open({ accounts, shared }: Ground) {
  const { secretsOf, everySecret } = shared(openSecretStore);

  /** Records one use of each secret by every agent and app that may use it. */
  function useSecrets() {
    for (const { revoked, agent_ids, app_ids, uses } of everySecret()) {
      if (revoked) continue;
      for (const target_id of [...agent_ids, ...app_ids]) {
        const tool = agent_ids.includes(target_id) ? 'secret_get' : '';
        uses.unshift({ target_id, tool, host: '', unattended: false, created_at: timeNow() });
      }
    }
  }

  /** Refuses the second of the next two changes. Changing a login takes two, so it is only half done then. */
  const failSecondChange = () => void (changesUntilFailure = 2);
  let changesUntilFailure = 0;

  const routes: Routes = {
    'POST /control/use-secrets': onPress(useSecrets),
    'POST /control/fail-second-change': onPress(failSecondChange),
  };
  for (const [route, answer] of Object.entries(secretRoutes(accounts, secretsOf)))
    routes[route] = (call) => {
      if (call.method !== 'GET' && --changesUntilFailure === 0) throw new Refusal(503, 'The vault is busy');
      return answer(call);
    };

  const section = () => html`
    <h2>Secrets</h2>
    <form method="post" action="/control/use-secrets">
      <button>Let agents and apps use the secrets shared with them</button>
    </form>
    <form method="post" action="/control/fail-second-change">
      <button>Fail the second of the next two changes</button>
    </form>
  `;

  return { routes, controls: { useSecrets, failSecondChange }, section } satisfies Area;
}
