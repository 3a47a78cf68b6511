// Reads the open business's agents into the window's state, and keeps them fresh.
import { onOutdated } from '../../../shared/outdated.ts';
import { readsInOrder } from '../../../../shared/late-answers.ts';
import type { Agent, ManagerRef } from '../../../../shared/records/basics.ts';
import { plainAgentName } from '../../../shared/agent-name.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { businesses, qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { place, stillHere } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { state } from '../../ground/window-state.ts';
import { loadIntoChat, type ConversationList } from '../conversations/index.ts';
import { transcript } from '../transcript/index.ts';
import { workingNow } from './agent-activity.ts';
import { agentById } from './agent-names.ts';
import { loadSidebarLayout, startArrangement } from './arrangement/index.ts';
import { paintChatHead } from './chat-head.ts';
import { loadDelegations, startDelegatedWork } from './delegated-work.ts';
import { renderSidebar, showRosterFailure, showRosterLoading } from './sidebar.ts';
import { startUnreadAgents } from './unread-agents.ts';

const reloadEvery = 30_000;
const QUICK_MS = 20;

const besideReads: (() => Promise<unknown>)[] = [];
let reload: number | undefined;
/** The id of the current run of each conversation, by conversation id. */
const begunRuns = new Map<string, string>();
const beginLoad = readsInOrder();

export function startRoster() {
  const loadQuietly = () => void loadSidebar({ quiet: true });
  whenSignedIn(loadSidebar, { afterMainView: true });
  // this interval is never cleared, because the page reloads when the owner signs out
  whenSignedIn(() => (reload ??= window.setInterval(loadQuietly, reloadEvery)), { afterMainView: false });
  // also reloads for runs in other conversations, as their agents start and stop working
  qv2.onRunPhase(({ conversationId, runId }) => {
    if (!runId || begunRuns.get(conversationId) === runId) return;
    begunRuns.set(conversationId, runId);
    loadQuietly();
  });
  qv2.onRunSettled(({ conversationId }) => {
    begunRuns.delete(conversationId);
    loadQuietly();
  });
  onOutdated(loadQuietly);
  startUnreadAgents(renderSidebar);
  startArrangement({ onChange: renderSidebar, reloadRoster: () => loadSidebar({ quiet: true }) });
  readWithRoster(loadSidebarLayout);
  startDelegatedWork(paintRoster);
  readWithRoster(loadDelegations);
}

/** Registers `read`, which runs with every load of the roster, before it is drawn. `read` reports its own failures. */
export function readWithRoster(read: () => Promise<unknown>) {
  besideReads.push(read);
}

/**
 * Reads the agents and redraws the sidebar. Never throws. A quiet load shows no progress or failure, and opens an agent
 * only if the roster wasn't read before. `isShown`: the window already shows a change of the owner's. The answers to
 * earlier reads are then ignored, because they may lack this change.
 */
export async function loadSidebar({ quiet = false, isShown = false } = {}): Promise<void> {
  const ours = qv2OfOpenBusiness();
  if (!businesses.ready) return;
  const here = stillHere('business');
  const { roster } = state;
  const isWanted = beginLoad();
  if (isShown) isWanted(); // ends the older reads
  if (!quiet && !roster.read) showRosterLoading();
  let listed: ConversationList | undefined;
  /** Asks for the manager's conversations before the agents are drawn: a quick answer lets both appear at once. */
  async function askAhead(manager: ManagerRef | null) {
    if (!manager || place.agentId) return manager;
    listed = ours.listConversations(manager.agent_id);
    const tooLong = new Promise((resolve) => setTimeout(resolve, QUICK_MS));
    await Promise.race([listed, tooLong]).catch(() => {}); // reported when the manager is opened
    return manager;
  }
  try {
    const [{ agents }, manager] = await Promise.all([
      ours.operations(),
      roster.manager ?? readManager().then(askAhead),
      ...besideReads.map((read) => read().catch(reportError)),
    ]);
    if (!here() || !isWanted()) return;
    const isFirst = !roster.read;
    roster.read = true;
    roster.manager = manager ?? roster.manager;
    roster.agents = (agents ?? []).filter(({ agent }) => !agent.metadata?.is_agent_manager);
    if (place.agentId || (quiet && !isFirst)) paintRoster();
    else openFirstAgent(listed);
  } catch (failure) {
    if (here() && !quiet && !roster.read) showRosterFailure(failure, loadSidebar);
  }
}

/** Adds an agent that the roster doesn't have yet, so that it can be opened. The next load replaces the list. */
export function listAgent(agent: Agent) {
  if (agentById(agent.id) || agent.metadata?.is_agent_manager) return;
  state.roster.agents.push({ agent });
  paintRoster();
}

/** All agents, the manager first. Throws if the roster can't be read, so that a panel doesn't show "no agents". */
export async function readTeam(): Promise<{ id: string; name: string; hasOpenWork: boolean }[]> {
  const { roster } = state;
  if (!roster.read) await loadSidebar({ quiet: true });
  if (!roster.read) throw new Error('roster_not_read');
  const { manager } = roster;
  const lead = manager ? [{ id: manager.agent_id, name: manager.name, hasOpenWork: true }] : [];
  const others = roster.agents.map((row) => ({
    ...row.agent,
    hasOpenWork: workingNow(row) > 0 || Number(row.active_count) > 0,
  }));
  return [...lead, ...others].filter(({ id }) => id);
}

function paintRoster() {
  renderSidebar();
  paintChatHead();
}

/**
 * Reads the agent that manages all others. Null if that fails or there is none: the sidebar then lacks it until the
 * next load.
 */
async function readManager() {
  const manager = await qv2OfOpenBusiness()
    .ensureManager()
    .catch(() => null);
  return manager?.agent_id ? { ...manager, name: plainAgentName(manager.name ?? '') } : null;
}

/** The manager, or else the first agent of the list. */
export const firstAgentId = (): string | undefined =>
  state.roster.manager?.agent_id ?? state.roster.agents[0]?.agent.id;

/** Opens the manager or the first agent, which also draws the roster. */
function openFirstAgent(listed?: ConversationList) {
  const first = firstAgentId();
  if (first) return void loadIntoChat(first, '', listed);
  paintRoster();
  transcript().clear(); // removes the message of an earlier failed load
}
