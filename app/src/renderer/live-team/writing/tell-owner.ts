// Tells the owner that a command is over, with a button to see the answer.
import { forAgent } from '../live-model/agent-words.ts';
import type { Mission } from '../live-model/mission-records.ts';
import { S } from '../live-model/store.ts';
import { endings } from '../missions/missions.ts';
import { shortName } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { canConverse, showResult } from './conversation.ts';

/** Each function returns true if it shows the end of the command in its own way, so that no notice is needed. */
export const ownTellers: ((mission: Mission) => boolean)[] = [];

export function tellOwner(mission: Mission) {
  if (ownTellers.some((tell) => tell(mission))) return;
  const agent = S.byId.get(mission.agentId);
  const state = mission.result?.state ?? 'completed';
  const name = shortName(agent?.name);
  const result = forAgent(agent, t(endings[state].ticker));
  const words = state === 'completed' ? t('toastReady', { name }) : t('toastEnded', { name, result });
  if (canConverse()) toast(words, t('view'), () => showResult(mission));
  else toast(words);
}
