// Work that an agent has delegated, listed below the agent in the sidebar. The list is refreshed often while any of
// this work is going on.
import { readsInOrder } from '../../../../shared/late-answers.ts';
import type { Delegation } from '../../../../shared/records/agent.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { joined } from '../../../words/figures.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { stateOfVisit, onPlace, place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { selectAgent } from '../conversations/index.ts';
import { agentFace } from './agent-face.ts';
import { agentById, isManager } from './agent-names.ts';
import { doerOf, isUnderWay, shownUnder, wordsOf } from './delegation-rules.ts';
import { keptRow } from './kept-rows.ts';

const REFRESH_MS = 8000;

const DELEG_KEYS = new Map<unknown, WordKey>([
  ['working', 'nav_working'],
  ['waiting', 'nav_waiting'],
  ['failed', 'nav_failed'],
  ['done', 'nav_done'],
  ['cancelled', 'nav_cancelled'],
]);

const handedOn = stateOfVisit('business', () => ({ all: [] as Delegation[], beginRead: readsInOrder() }));
let timer: number | undefined;
let onRefreshed: () => void;

export function startDelegatedWork(redraw: () => void) {
  onRefreshed = redraw;
  onPlace('business', () => clearTimeout(timer));
}

/** Reads the delegated work. If reading fails, the rows stay as they were. */
export async function loadDelegations() {
  const here = stillHere('business');
  const isNews = handedOn().beginRead();
  const answer = await qv2OfOpenBusiness()
    .liveDelegations()
    .catch(() => undefined);
  if (!here()) return;
  if (answer && isNews()) handedOn().all = Array.isArray(answer.delegations) ? answer.delegations : [];
  scheduleRefresh();
}

function scheduleRefresh() {
  clearTimeout(timer);
  if (!handedOn().all.some(isUnderWay)) return;
  timer = window.setTimeout(async () => {
    if (document.hidden) return scheduleRefresh();
    await loadDelegations();
    onRefreshed();
  }, REFRESH_MS);
}

/** The delegated work whose conversation is open in the chat. */
export function openDelegation(): Delegation | undefined {
  const { agentId, conversationId } = place;
  if (!conversationId) return undefined;
  return handedOn().all.find((work) => work.conversation_id === conversationId && doerOf(work) === agentId);
}

export const delegationsOf = (agentId: string) => shownUnder(agentId, handedOn().all, openDelegation());

/** A box with the work that the agent gave to others; an empty list if there is none. */
export function delegationRows(agentId: string): HTMLElement[] {
  const shown = delegationsOf(agentId);
  if (!shown.length) return [];
  const box = keptRow(`handed on by ${agentId}`, t('deleg_title'), (label) =>
    Object.assign(el('div', 'deleg-list'), { role: 'group', ariaLabel: label }),
  );
  const parentName = (isManager(agentId) ? state.roster.manager : agentById(agentId))?.name ?? '';
  const rows = shown.map((work) => keptRow(`work ${work.id}`, factsOf(work, parentName), buildRow));
  replaceRows(box, rows, 'row');
  return [box];
}

function factsOf(work: Delegation, parentName: string) {
  const { name, words } = wordsOf(work, parentName);
  const stateKey = DELEG_KEYS.get(work.live_state);
  const stateWord = stateKey ? t(stateKey) : '';
  const listed = state.roster.agents.find(({ agent }) => agent.id === work.delegate_agent_id)?.agent;
  const { avatar_url, avatar_updated_at } = listed?.metadata ?? {};
  const face = {
    id: work.delegate_agent_id || work.id,
    name: listed?.name ?? name,
    metadata: { avatar_url, avatar_updated_at },
  };
  return {
    id: work.id,
    doer: doerOf(work),
    conversationId: work.conversation_id ?? '',
    liveState: stateKey && work.live_state,
    stateWord,
    words,
    face: name ? face : null,
    tip: `${joined(name, stateWord, work.goal ?? '')}\n${t('deleg_open')}`,
  };
}

function buildRow({
  id,
  doer,
  conversationId,
  liveState,
  stateWord,
  words,
  face,
  tip,
}: ReturnType<typeof factsOf>) {
  const row = button('list-row deleg-item', undefined, () => doer && selectAgent(doer, conversationId));
  Object.assign(row.dataset, {
    delegation: id,
    // `replaceRows` keeps a row whose markup is the same, so what the row opens has to be part of the markup
    opens: `${doer} ${conversationId}`,
    state: liveState ?? '',
    tip,
  });
  const dot = el('span', 'deleg-state');
  if (stateWord) Object.assign(dot, { role: 'img', ariaLabel: stateWord });
  const slot = el('span', face ? 'deleg-face' : 'deleg-face bare');
  slot.append(...(face ? [agentFace(face)] : []), dot);
  row.append(slot, ownDirection('deleg-goal', words));
  return row;
}
