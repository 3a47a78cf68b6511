// Handles a run of the open conversation that has ended, has paused or can't be followed any more. Once a run
// has begun, only this module ends the busy state.
import type { RunSettled } from '../../../../shared/run-events.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { isOpen, whenSettled } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { transcript } from '../transcript/index.ts';
import { setActivity } from './activity-line.ts';
import { liveReplies } from './live-replies.ts';
import { changeRun } from './run-state.ts';

const endings = new Map<string, WordKey>([
  ['run_failed', 'run_terminal_failed'],
  ['run_error', 'run_terminal_failed'],
  ['run_cancelled', 'run_terminal_cancelled'],
]);

export function startSettling() {
  qv2.onRunSettled(settle);
  whenSettled.fill('streamedReplies', ({ messages }) => {
    const streamed = liveReplies().takeAll();
    if (messages) transcript().keepStreamedReplies(streamed, messages);
  });
  whenSettled.fill('outcomeWords', sayOutcome);
}

function settle(settled: RunSettled) {
  if (!isOpen(settled.agentId, settled.conversationId) || isOvertaken(settled)) return;
  const { runId, lastRunId } = state.run;
  const ended = { busy: false, cancelPending: false };

  if (settled.kind === 'lost') {
    // the run may still be going, so `whenSettled` isn't called
    liveReplies().takeAll();
    changeRun({ ...ended, runPhase: 'lost' });
    return setActivity(() => t('run_lost'));
  }
  liveReplies().finish();
  const runPhase = settled.kind === 'paused' ? 'waiting' : 'terminal';
  changeRun({ ...ended, runPhase, runId: '', lastRunId: runId || lastRunId });
  setActivity('');
  whenSettled.run(settled);
}

/** True if a newer run has begun in the conversation before the main process reported the end of this one. */
function isOvertaken({ runId }: RunSettled) {
  return Boolean(state.run.busy && state.run.runId && runId && runId !== state.run.runId);
}

/** The text for how a run has ended; undefined if the run simply completed. */
export function outcomeOf({ kind, terminal_type = '' }: RunSettled): WordKey | undefined {
  return kind === 'paused' ? 'run_waiting' : endings.get(terminal_type);
}

function sayOutcome(settled: RunSettled) {
  const outcome = outcomeOf(settled);
  if (outcome) setActivity(() => t(outcome));
}
