// The chip on a card that opens the agent's newest answer.
import { h } from '../../shared/h.ts';
import { S } from '../live-model/store.ts';
import { ico } from '../page/icons.ts';
import { t } from '../words/words.ts';

export type AnswerState = '' | 'final' | 'interim';

/** Whether the owner's newest command to the agent has a final answer, an interim one or none. */
export function answerOf(agentId: string): AnswerState {
  const mission = S.lastMission.get(agentId);
  if (!mission) return '';
  if (mission.finished) return mission.result && mission.result.state !== 'cancelled' ? 'final' : '';
  return mission.interim ? 'interim' : '';
}

export const answerChip = (state: Exclude<AnswerState, ''>) =>
  h(
    'button.ans',
    { type: 'button', tabindex: '-1', class: state },
    ico('doc'),
    h('span', t(state === 'interim' ? 'r_interim' : 'answerChip')),
  );
