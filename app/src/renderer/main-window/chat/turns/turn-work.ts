// What the runs behind one answer did: the files they made, the pages they visited, and all steps.
import type { Artifact } from '../../../../shared/records/media.ts';
import type { RunEvent } from '../../../../shared/run-events.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { isPage } from '../made/index.ts';
import { isLoggedStep, loggedEvents, type LoggedRun } from '../run/index.ts';
import { turnPages, type TurnPage } from './turn-pages.ts';

export interface TurnStep {
  event: RunEvent;
  at: number;
  /** Time since the run began. Negative if the step has no time. */
  ms: number;
}

export interface TurnWork {
  runs: LoggedRun[];
  files: Artifact[];
  pages: TurnPage[];
  /** All steps, earliest first. The start and the end of a tool call are two steps. */
  steps: TurnStep[];
  browserSteps: TurnStep[];
}

const TURN_BROWSER_EV = new Set(['browser_step', 'computer_step']);

/** Sums up what the runs did. `artifacts` contains everything that was made in the whole conversation. */
export function turnWork(runs: LoggedRun[], artifacts: readonly Artifact[]): TurnWork {
  const own = artifacts.filter(({ run_id }) => runs.some(({ id }) => id === run_id));
  const steps = runs.flatMap(stepsOfRun).sort((one, other) => one.at - other.at);
  return {
    runs,
    files: own.filter((artifact) => !isPage(artifact)),
    pages: turnPages(own.filter(isPage)),
    steps,
    browserSteps: steps.filter(({ event }) => TURN_BROWSER_EV.has(event.event_type)),
  };
}

function stepsOfRun(run: LoggedRun): TurnStep[] {
  const began = serverMs(run.created_at);
  return loggedEvents(run)
    .filter(isLoggedStep)
    .map((event) => {
      const at = serverMs(event.created_at);
      return { event, at, ms: at - began };
    });
}
