// The view over all businesses and the business overview, for journeys, pictures and the bench.
import type { Locator } from 'playwright-core';
import type { PracticeApp } from '../support/practice-app.ts';
import { reloadPage } from '../support/sidebar.ts';
import { until } from '../support/until.ts';
import { openPanel } from '../support/work-panels.ts';

export const businessLine = ({ page }: PracticeApp, name: string) =>
  page.locator('.biz-line', { has: page.locator('.biz-head', { hasText: name }) });

export const mapCard = ({ page }: PracticeApp, agentId: string) =>
  page.locator(`.map-drawing [data-id="${agentId}"] > button`);

/** Adds an empty business, one that can't be read, and items that wait for the owner in "Levi Garden Design". */
export async function withOtherBusinesses(app: PracticeApp) {
  const ready = app.platform.addOtherBusinesses();
  await reloadPage(app);
  return ready;
}

export async function openAllBusinesses(app: PracticeApp) {
  const panel = await openPanel(app, 'btn-all-businesses');
  await panel.locator('.biz-line').first().waitFor();
  return panel;
}

export async function openOverview(app: PracticeApp) {
  const panel = await openPanel(app, 'btn-business-overview');
  await panel.locator('.map-card').first().waitFor();
  return panel;
}

/** Resolves once the app has read the waiting items of all businesses `count` more times, and has told the window. */
export async function beatsElsewhere({ platform }: PracticeApp, count = 1) {
  const asked = () => platform.requests('GET /api/agents/businesses/waiting').length;
  const enough = asked() + count + 1;
  await until(`${count} beats over all businesses`, () => asked() >= enough);
}

/** Makes Iris and Omar report to Ben, and makes Ben delegate three tasks. */
export async function benDelegates({ qv2 }: PracticeApp) {
  for (const id of ['agent-iris', 'agent-omar']) await qv2.setAgentManager(id, 'agent-ben');
  await startChat(qv2, 'agent-ben', '#delegate 600');
  await until('only the long piece of work to be running', async () => {
    const { agents = [] } = await qv2.operations();
    const working = agents.filter(({ working_now_count }) => working_now_count).map(({ agent }) => agent.id);
    return working.join() === 'agent-noa';
  });
}

export const startChat = (qv2: PracticeApp['qv2'], agentId: string, message: string) =>
  qv2.sendChat(agentId, { message });

/** Counts the changes inside `part` from now on. */
export async function watchChanges(part: Locator) {
  const seen = await part.evaluateHandle((root) => {
    const seen = { changes: 0 };
    const everything = { subtree: true, childList: true, characterData: true, attributes: true };
    new MutationObserver((changes) => (seen.changes += changes.length)).observe(root, everything);
    return seen;
  });
  return () => seen.evaluate(({ changes }) => changes);
}
