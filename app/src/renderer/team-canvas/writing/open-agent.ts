// What a click on an agent or on its answer does.
import { S } from '../live-model/store.ts';
import { answerOf } from '../card-parts/answer-chip.ts';
import { agentBusy, agentFailed, agentWaits } from '../card-parts/status-line.ts';
import { unrOf } from '../live-model/unread.ts';
import { waitItems } from '../live-model/wait-items.ts';
import { noLongerFresh } from '../new-agent/arrivals.ts';
import { convLocal, desktop } from '../page/environment.ts';
import { closeCmd, openCmd } from './command-box.ts';
import { canConverse, convOpen, showResult } from './conversation.ts';

export interface OpenAgentOptions {
  keyboard?: boolean;
  /** The press was on the answer's chip. */
  answer?: boolean;
}

/** In the app its chat opens. On the site a free agent gets a command, and any other shows what it is about. */
export function openAgent(agentId: string, { keyboard, answer }: OpenAgentOptions = {}) {
  if (!S.byId.has(agentId)) return;
  const mission = S.lastMission.get(agentId);
  if (answer && mission && answerOf(agentId) && canConverse()) return showResult(mission);
  const [unread] = unrOf(agentId);
  if (unread && canConverse() && (answer || desktop)) return convOpen(agentId, unread.convId);
  if (desktop) return convOpen(agentId);
  noLongerFresh(agentId);
  const isFree = !agentBusy(agentId) && !agentWaits(agentId) && !agentFailed(agentId);
  if (convLocal() || isFree || !canConverse()) return openCmd(agentId, { keyboard });
  closeCmd();
  const asked = waitItems(agentId).find(({ convId }) => convId)?.convId;
  const isBusy = agentBusy(agentId);
  convOpen(agentId, (!isBusy && asked) || mission?.convId, { steps: isBusy || agentFailed(agentId) });
}
