// What the owner can do with a task that shows as a circle: open, stop or repeat it.
import { leaveLayers } from '../chrome/layers.ts';
import { fieldsOf } from '../live-model/records.ts';
import { isOff, S } from '../live-model/store.ts';
import { stopped } from '../missions/missions.ts';
import { sendCommandNow } from '../missions/sending.ts';
import { failureWords } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { convOpen, showResult } from '../writing/conversation.ts';
import { circleChanged, isOver, setState, type Circle } from './circles.ts';
import { freeOffset } from './places.ts';

export function openCircle(circle: Circle) {
  const { local, mission, agentId } = circle;
  if (local) return mission && showResult(mission);
  const convId = circle.convId || mission?.convId;
  if (!convId) return undefined;
  leaveLayers('command-box');
  return convOpen(agentId, convId, { steps: !isOver(circle) });
}

export async function stopTask(circle: Circle) {
  const { agentId, mission, stopping } = circle;
  const runId = mission?.runId || circle.runId;
  if (!runId || stopping) return;
  circle.stopping = true;
  circleChanged.tell({ circle, isNews: false });
  try {
    if (fieldsOf(await Live.stop(agentId, runId)).cancelled !== false) {
      if (mission && !mission.finished) stopped(mission);
      else setState(circle, 'cancelled');
    }
  } catch (failure) {
    const detail = failureWords(failure, t('network'));
    if (detail) toast(t('c_stopFail', { detail }));
  }
  circle.stopping = false;
  circleChanged.tell({ circle, isNews: false });
}

/** Runs the task again in a new conversation, with a circle of its own. */
export async function runAgain(circle: Circle) {
  const { agentId, request, label, icon, dx, dy } = circle;
  const agent = S.byId.get(agentId);
  if (!agent || isOff(agent) || !request) return;
  const seed = { label, icon, ...(freeOffset(agentId) ?? { dx, dy: dy + 130 }), isChosen: false };
  const id = (circle.again ??= crypto.randomUUID());
  const sent = await sendCommandNow(agentId, request, { id, seed, hint: { label, icon } });
  if (sent === true) circle.again = undefined;
  else if (sent.error) toast(sent.error);
}
