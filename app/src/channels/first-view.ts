// Makes the requests of the main window's first view while the browser is still starting, see `early-answers.ts`. When
// the page sends the same request seconds later, it gets the early answer, unless a change was sent meanwhile. If the
// first view needs another request, add it here.
import { asFields, textOrJson } from '../foundation/outside-values.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { listBusinesses, openBusiness } from '../session/open-business.ts';
import { readAccount } from '../platform/account-cards.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { agentRows } from './pass-through-rows/agents.ts';
import { conversationRows } from './pass-through-rows/conversations.ts';
import { panelRows } from './pass-through-rows/panels.ts';
import { makeEarly } from './pass-through.ts';

/** Makes the requests of the first view. Never fails, since the page repeats failed requests itself. */
export async function askForFirstView() {
  if (!loadSessionSecret()) return;
  // not one after the other: on a slow connection, each round trip delays the first view. If the open business is gone,
  // the platform refuses its requests, and the page makes those for another business itself.
  await Promise.allSettled([
    withBusiness('', () => readAccount({ early: true })),
    listBusinesses({ early: true }),
    withBusiness(openBusiness(), askAboutBusiness),
  ]);
}

async function askAboutBusiness() {
  void Promise.allSettled([
    makeEarly(agentRows['agents:operations']!()),
    makeEarly(agentRows['sidebar:get']!()),
    makeEarly(agentRows['delegations:live']!()),
    makeEarly(panelRows['wa:routed-map']!()),
  ]);
  const manager = await makeEarly(agentRows['agents:manager']!());
  const agent = textOrJson(asFields(manager)['agent_id']);
  // loads only the list of conversations: messages would be outdated while a run is active
  if (agent) await makeEarly(conversationRows['agents:conversations']!(agent));
}
