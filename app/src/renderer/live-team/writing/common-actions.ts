// Ready actions that the platform offers for an agent, loaded once and shared by every place that shows them.
import { h } from '../../shared/h.ts';
import { listeners } from '../../shared/listeners.ts';
import { fieldsOf, listIn, type Agent } from '../live-model/records.ts';
import { isManager, isOff, S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { api } from '../page/platform-access.ts';
import { enc, str } from '../page/text.ts';
import { LANG } from '../words/language.ts';
import { t } from '../words/words.ts';
import type { ReadyAction } from './outgoing.ts';

interface Acts {
  items: ReadyAction[];
  /** True while the actions are being loaded. */
  busy: boolean;
}

export const ACTS = new Map<string, Acts>();
/** Tells that an agent's actions have been loaded, or are loading. */
export const actsChanged = listeners<string>();

const MOST = 6;

const readActions = (items: Record<string, unknown>[]) =>
  items
    .map(({ label, prompt, icon }): ReadyAction => ({
      label: str(label),
      prompt: str(prompt),
      icon: str(icon) || undefined,
    }))
    .filter(({ label, prompt }) => label && prompt);

/** Actions stored with the agent, if they are in the page's language. */
export function storedActions({ meta }: Agent): ReadyAction[] {
  const stored = fieldsOf(meta.common_actions);
  return stored.lang === LANG ? readActions(listIn(stored, 'items')) : [];
}

/** Puts the agent manager's own first action, building a whole team, before the other actions. */
function withFirst(agent: Agent, items: ReadyAction[]) {
  const first = { label: t('mgrStart'), prompt: t('mgrStartPrompt') };
  const own = isManager(agent) ? [first, ...items.filter(({ label }) => label !== first.label)] : items;
  return own.slice(0, MOST);
}

export async function actsLoad(agentId: string, refresh = false) {
  const agent = S.byId.get(agentId);
  if (!agent) return;
  if (ACTS.has(agentId) && !refresh) return actsChanged.tell(agentId);
  const known = storedActions(agent);
  const enter = (items: ReadyAction[], busy: boolean) => {
    const entry = { items: withFirst(agent, items), busy };
    ACTS.set(agentId, entry);
    actsChanged.tell(agentId);
    return entry;
  };
  const own = enter(refresh ? [] : known, !convLocal());
  if (convLocal()) return;
  const lang = LANG === 'pt-br' ? 'pt' : LANG;
  const path = `/api/agents/${enc(agentId)}/common-actions?lang=${lang}${refresh ? '&refresh=1' : ''}`;
  const answer = fieldsOf(await api(path, { timeout: 90_000 }).catch(() => undefined));
  if (ACTS.get(agentId) !== own) return; // the owner has asked for others meanwhile
  enter(Array.isArray(answer.items) ? readActions(listIn(answer, 'items')) : known, false);
}

/** Buttons for the actions, or placeholders while they load. */
export function actsList(agentId: string, { items }: Acts, choose: (action: ReadyAction) => void) {
  const agent = S.byId.get(agentId);
  const disabled = !agent || isOff(agent);
  return h(
    '.acts-list',
    items.map((action) =>
      h(
        'button',
        { type: 'button', title: action.prompt, disabled, onclick: () => choose(action) },
        action.label,
      ),
    ),
    !items.length && [1, 2, 3].map(() => h('span.act-wait')),
  );
}

const WARM = { queue: [] as string[], known: new Set<string>(), runs: false };
const MOST_WARM = 12;

/** Loads the first agents' actions in advance, one after the other, so that a command box shows them at once. */
export function actsWarm() {
  if (convLocal()) return;
  for (const agent of S.vis) {
    const { id } = agent;
    if (WARM.known.size >= MOST_WARM) break;
    if (isOff(agent) || ACTS.has(id) || WARM.known.has(id) || storedActions(agent).length) continue;
    WARM.known.add(id);
    WARM.queue.push(id);
  }
  if (WARM.runs || !WARM.queue.length) return;
  WARM.runs = true;
  setTimeout(actsWarmNext, 1200);
}

async function actsWarmNext() {
  const id = WARM.queue.shift();
  if (!id) return void (WARM.runs = false);
  if (!ACTS.has(id) && S.byId.has(id) && !document.hidden) await actsLoad(id);
  setTimeout(actsWarmNext, 400);
}
