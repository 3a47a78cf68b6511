// Voice agents: the flows by which they lead phone calls, what they may do, and the results of their calls.
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import type { Routes } from '../server/routes.ts';
import { found, refuse } from '../server/routes.ts';
import { agentRoutes, change } from './agents.ts';
import { authorRoutes } from './author.ts';
import type { Caller } from './callers.ts';
import { callsOf } from './calls.ts';
import { capabilityRoutes } from './capabilities.ts';
import { connectionRoutes } from './connections.ts';
import { BASE, routeHelpers } from './route-helpers.ts';
import { insightRoutes } from './insights.ts';
import { leadWebhooksOf } from './lead-webhooks.ts';
import { leadRoutes } from './leads.ts';
import { simulatorRoutes } from './simulator.ts';
import { phoneRoutes } from './test-calls.ts';

const FIRST_OWNER = 'owner-dana';
const ORDERS = 'voice-orders';

export function open(ground: Ground) {
  const helpers = routeHelpers(ground);
  const calls = callsOf(ground);
  const { state, workOf } = helpers;

  const controls = {
    switchAccess: (on: boolean) => void (state.enabled = on),
    /** Sets whether the owner has verified a number for test calls. */
    setPhone: (isVerified: boolean) => void (state.hasPhone = isVerified),
    /** The next change is made, but its answer is lost. */
    loseNextAnswer: () => void (state.losesNext = true),
    /** Somebody else saves another greeting. */
    changeElsewhere(profile = ORDERS) {
      const own = found(workOf(FIRST_OWNER).profiles, profile);
      change(own, { draft: { ...own.draft, greeting: `${own.draft.greeting} Good to hear you!` } });
    },
    /** A customer calls the agent's number. Resolves when the call is over. */
    customerCalls(profile = ORDERS, caller: Partial<Caller> = {}) {
      const { profiles, lines, owner } = workOf(FIRST_OWNER);
      const to = [...lines].find(([, id]) => id === profile)?.[0];
      if (!to) throw refuse(409, 'no_line');
      const from = caller.phone ?? '+972525550178';
      return calls.begin({ owner, profile: found(profiles, profile), direction: 'inbound', from, to, caller })
        .done;
    },
    /**
     * Sets how long the platform waits before it sends a lead (details that a caller has confirmed) to another system
     * for the second time. Each further wait is longer by the same time.
     */
    retryAfter: leadWebhooksOf(ground).retryAfter,
  };

  const routes: Routes = {
    [`GET ${BASE}/access`]: (call) => {
      ground.accounts.accountOf(call);
      return { body: { enabled: state.enabled } };
    },
    ...agentRoutes(ground, helpers),
    ...authorRoutes(helpers),
    ...simulatorRoutes(ground, helpers),
    ...phoneRoutes(ground, helpers),
    ...leadRoutes(helpers),
    ...insightRoutes(helpers),
    ...connectionRoutes(ground, helpers),
    ...capabilityRoutes(ground, helpers),
    'POST /control/voice-agents/access': onPress(() => controls.switchAccess(!state.enabled)),
    'POST /control/voice-agents/phone': onPress(() => controls.setPhone(!state.hasPhone)),
    'POST /control/voice-agents/lose': onPress(controls.loseNextAnswer),
    'POST /control/voice-agents/change': onPress(({ profile }) => controls.changeElsewhere(profile)),
    'POST /control/voice-agents/call': onPress(({ profile }) => void controls.customerCalls(profile)),
  };

  const section = () => html`
    <h2>Voice agents</h2>
    <form method="post">
      <select name="profile">
        ${workOf(FIRST_OWNER).profiles.map(
          ({ id, draft }) => html`<option value="${id}">${draft.name}</option>`,
        )}
      </select>
      <button formaction="/control/voice-agents/call">A customer calls</button>
      <button formaction="/control/voice-agents/change">Change it elsewhere</button>
    </form>
    <form method="post">
      <button formaction="/control/voice-agents/access">Switch them ${state.enabled ? 'off' : 'on'}</button>
      <button formaction="/control/voice-agents/phone">
        ${state.hasPhone ? 'Forget the owner’s phone' : 'Verify the owner’s phone'}
      </button>
      <button formaction="/control/voice-agents/lose">Lose the next answer</button>
    </form>
  `;

  return { routes, controls, section, end: calls.end } satisfies Area;
}
