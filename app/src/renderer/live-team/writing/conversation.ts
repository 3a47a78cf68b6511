// Opens the conversation with an agent: in the app's chat or, on the platform's site, in the page's own panel.
import { ownerWaits } from '../../shared/owner-waits.ts';
import { paintAll } from '../live-model/board.ts';
import { readNow, schedAgents } from '../live-model/polling.ts';
import type { Conversation, Mission } from '../live-model/mission-records.ts';
import { fieldsOf } from '../live-model/records.ts';
import { managerAgent, S } from '../live-model/store.ts';
import { unrRead } from '../live-model/unread.ts';
import { onDataChanged } from '../missions/passive.ts';
import { convLocal, desktop } from '../page/environment.ts';
import { failureWords } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';

export interface OpenOptions {
  /** True to start a new conversation. */
  fresh?: boolean;
  /** The conversation of a message that the owner has just sent. */
  sent?: Conversation;
  focus?: boolean;
  /** True to show the steps of the run too. */
  steps?: boolean;
}

type Panel = (agentId: string, convId: string, options: OpenOptions) => void;
let panel: Panel | undefined;

/** Registers the page's own panel. The app opens its chat instead and never needs a panel. */
export const offerPanel = (opened: Panel) => void (panel = opened);

export const canConverse = () => Boolean(desktop ?? panel);

/** A conversation that begins with the next message. In the demo each agent has only one conversation. */
export const newConversation = (): Conversation => ({ id: '', isNew: !convLocal() });

export function selectAgent(agentId: string) {
  S.selected = agentId;
  paintAll();
}

/** Opens a conversation with an agent; without `convId`, the last known one. */
export function convOpen(agentId: string, convId = '', options: OpenOptions = {}) {
  if (!S.byId.has(agentId)) return;
  if (!desktop) return panel?.(agentId, convId, options);
  selectAgent(agentId);
  // the chat will show this conversation, so it counts as read: the agent may have answered in it a moment ago
  unrRead(convId || S.lastMission.get(agentId)?.convId || '');
  desktop.openAgent(agentId, convLocal() ? '' : convId);
}

export const showResult = ({ agentId, convId }: Mission) => convOpen(agentId, convId);

/** Reads the agents now. The caller has to report a failure. */
export async function readAgents() {
  await readNow('agents');
  onDataChanged();
}

/** Reads the agents after a change made on this page. If reading fails, the next poll tries again. */
export async function agsReload() {
  try {
    await readAgents();
  } catch {
    schedAgents(2000);
  }
}

/**
 * The agent that manages all others ("agent manager"), which the platform creates if needed. Undefined after a failure,
 * which the owner is shown.
 */
export async function findManager() {
  const known = managerAgent();
  if (known) return known;
  try {
    const { agent_id } = fieldsOf(await Live.manager());
    await agsReload();
    return S.byId.get(str(agent_id));
  } catch (failure) {
    const detail = failureWords(failure, t('network'));
    if (detail) toast(t('mgrFail', { detail }));
    return undefined;
  }
}

export async function openManager() {
  const hasWaited = ownerWaits({ inWindow: true });
  const manager = await findManager();
  if (manager && hasWaited()) convOpen(manager.id, '', { focus: true });
}
