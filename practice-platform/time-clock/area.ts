// Whether the owner's plan has the time clock. The platform's own page switches it.
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import type { Routes } from '../server/routes.ts';

export function open({ accounts: { accountOf } }: Ground) {
  let enabled = true;

  const controls = { switchTo: (on: boolean) => void (enabled = on) };

  const routes: Routes = {
    'GET /api/time-clock/access': (call) => {
      accountOf(call);
      return { body: { enabled } };
    },
    'POST /control/switch-time-clock': onPress(() => controls.switchTo(!enabled)),
  };

  const section = () => html`
    <h2>Time clock</h2>
    <form method="post" action="/control/switch-time-clock">
      It is ${enabled ? 'on' : 'off'}.
      <button>Switch it ${enabled ? 'off' : 'on'}</button>
    </form>
  `;

  return { routes, controls, section } satisfies Area;
}
