// What a click on an agent or its answer does.
import { serverMs } from '../../shared/platform-time.ts';
import { answerOf } from '../card-parts/answer-chip.ts';
import { agentBusy, agentFailed, hasNews, opsRuns } from '../card-parts/status-line.ts';
import { fieldsOf } from '../live-model/records.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, S } from '../live-model/store.ts';
import { unrOf } from '../live-model/unread.ts';
import { waitItems } from '../live-model/wait-items.ts';
import { isOwnRun } from '../../../shared/own-chat.ts';
import { noLongerFresh } from '../new-agent/arrivals.ts';
import { convLocal, desktop } from '../page/environment.ts';
import { str } from '../page/text.ts';
import { closeCmd, openCmd } from './command-box.ts';
import { canConverse, convOpen, showResult } from './conversation.ts';

interface OpenAgentOptions {
  keyboard?: boolean;
  /** True if the owner pressed the card's note that the agent has answered. */
  answer?: boolean;
}

/**
 * In the app, opens the agent's chat. On the site, opens the command box if the agent is free, else the conversation in
 * which the agent works, waits or has failed.
 */
export function openAgent(agentId: string, { keyboard, answer }: OpenAgentOptions = {}) {
  if (!S.byId.has(agentId)) return;
  const mission = S.lastMission.get(agentId);
  if (answer && mission && answerOf(agentId) && canConverse()) return showResult(mission);
  const [unread] = unrOf(agentId);
  if (unread && canConverse() && (answer || desktop)) return convOpen(agentId, unread.convId);
  if (desktop) return convOpen(agentId);
  noLongerFresh(agentId);
  if (convLocal() || !hasNews(agentId) || !canConverse()) return openCmd(agentId, { keyboard });
  closeCmd();
  const isBusy = agentBusy(agentId);
  const convId = isBusy ? busyConversation(agentId) : waitingConversation(agentId);
  convOpen(agentId, convId, { steps: isBusy || agentFailed(agentId) });
}

function busyConversation(agentId: string): string {
  const mission = [...S.missions.values()].findLast(
    (one) => one.agentId === agentId && !one.finished && one.convId,
  );
  if (mission) return mission.convId;
  return opsRuns(agentId).find((run) => isOwnRun(run) && run.conversation_id)?.conversation_id ?? '';
}

function waitingConversation(agentId: string): string {
  const last = S.lastMission.get(agentId)?.convId ?? '';
  const isAsking = ['approval', 'input'].includes(statusOf(agentKey(agentId)));
  const asked = waitItems(agentId).find(({ convId }) => convId)?.convId;
  return (isAsking && last) || asked || (agentFailed(agentId) && failedConversation(agentId)) || last;
}

/** The conversation of the agent's latest failed task or run. */
function failedConversation(agentId: string): string {
  const ops = S.ops.get(agentId);
  const tasks = (ops?.tasks ?? [])
    .filter(({ status, last_status }) => status === 'error' || last_status === 'error')
    .map(({ updated_at, metadata }) => ({
      at: serverMs(updated_at as string),
      convId: str(fieldsOf(metadata).conversation_id),
    }));
  const runs = (ops?.runs ?? [])
    .filter(({ status }) => status === 'error')
    .map((run) => ({ at: serverMs(run.updated_at || run.created_at), convId: run.conversation_id }));
  const found = [...tasks, ...runs].filter(({ convId }) => convId).sort((one, other) => other.at - one.at);
  return found[0]?.convId ?? '';
}
