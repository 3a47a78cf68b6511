// Small functions for the owner's commands ("missions") and for the work that agents hand on.
import { motion } from '../live-model/board.ts';
import { FINAL_DEL, type Mission } from '../live-model/mission-records.ts';
import { setLive } from '../live-model/statuses.ts';
import { agentKey, S } from '../live-model/store.ts';
import { clip } from '../page/text.ts';

/** Sets the line on the agent's card while a command runs. */
export function setMissionTicker(mission: Mission, ticker: string) {
  if (!mission.finished && ticker) setLive(agentKey(mission.agentId), { ticker });
}

export const pendingDels = ({ dels }: Mission) =>
  [...dels.values()].filter(({ status }) => !FINAL_DEL.has(status)).length;

/** Brings the mission's agents into sight soon, unless the mission is over by then. */
export function scheduleFollow(mission: Mission, ms = 650) {
  clearTimeout(mission.followT);
  mission.followT = setTimeout(() => {
    if (!mission.finished && S.missions.has(mission.id)) motion.followMission(mission);
  }, ms);
}

/** The first line of a result, short and without formatting. */
export function snippet(message: string): string {
  const first = message.split(/\r?\n/).find((line) => !/^#*$/.test(line.trim())) ?? '';
  const plain = first
    .trim()
    .replace(/^#+\s*/, '')
    .replace(/^\d+[.)]\s+/, '')
    .replace(/^[-*•]\s*/, '')
    .replace(/[*_`]+/g, '')
    .replace(/[“”„]/g, '"');
  return clip(plain, 72);
}
