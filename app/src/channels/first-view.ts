// What the main window's page will ask for its first view, asked while the browser still comes up. For the page these
// are several round trips in a row.
//
// Each early answer serves the very same call once, within seconds, unless something was changed meanwhile. A call that
// the first view waits for gets a line here.
import { asFields, textOrJson } from '../foundation/outside-values.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { listBusinesses, openBusiness } from '../session/open-business.ts';
import { readAccount } from '../session/session-state.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { agentRows } from './pass-through-rows/agents.ts';
import { conversationRows } from './pass-through-rows/conversations.ts';
import { panelRows } from './pass-through-rows/panels.ts';
import { makeEarly } from './pass-through.ts';

/** Never fails: what wasn't answered, the page asks for itself, and tells what comes of it. */
export async function askForFirstView() {
  if (loadSessionSecret()) await withBusiness(openBusiness(), askInTurn).catch(() => {});
}

async function askInTurn() {
  const early = true;
  const [, { businesses, selected }] = await Promise.all([
    withBusiness('', () => readAccount({ early })),
    listBusinesses({ early }),
  ]);
  if (!businesses?.some(({ id }) => id === selected)) return; // the page chooses one first

  void Promise.allSettled([
    makeEarly(agentRows['agents:operations']!()),
    makeEarly(agentRows['sidebar:get']!()),
    makeEarly(agentRows['delegations:live']!()),
    makeEarly(panelRows['wa:routed-map']!()),
  ]);
  const manager = await makeEarly(agentRows['agents:manager']!());
  const agent = textOrJson(asFields(manager)['agent_id']);
  // not the messages: those of a run that is going are old at once
  if (agent) await makeEarly(conversationRows['agents:conversations']!(agent));
}
