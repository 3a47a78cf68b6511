// What is painted when, in an order that is fixed here. A feature fills its step and never calls its neighbour.
import type { ConversationMessages } from '../../../../shared/records/chat.ts';
import type { RunSettled } from '../../../../shared/run-events.ts';

/** `Context` is what each step is given; the names of the steps come from the list. */
export const paintOrder =
  <Context>() =>
  <const Step extends string>(...steps: Step[]) => {
    const filled = new Map<Step, (context: Context) => void>();
    return {
      fill(step: Step, paint: (context: Context) => void) {
        if (filled.has(step)) throw new Error(`The step "${step}" is filled twice`);
        filled.set(step, paint);
      },
      run(context: Context) {
        for (const step of steps) {
          try {
            filled.get(step)?.(context);
          } catch (failure) {
            reportError(failure); // the steps after it are still painted
          }
        }
      },
    };
  };

/** A conversation was opened. The answer is null behind the start cards and after a failed reading. */
export const whenOpened = paintOrder<ConversationMessages | null>()(
  'messages',
  'plan',
  'pastSteps',
  'openQuestion',
  'accessRequests',
  'madeCount',
  'turnChips',
  'failedTurns',
  'liveRun',
  'onItsWay',
  'approvals',
  'waitingMessages',
);

/** A run of the open conversation ended or paused. */
export const whenSettled = paintOrder<RunSettled>()(
  'runLog',
  'liveView',
  'messages',
  'streamedReplies',
  'putBackSteps',
  'nextStep',
  'outcomeWords',
  'approvals',
  'openQuestion',
  'accessRequests',
  'madeCount',
  'turnChips',
  'failedTurns',
  'liveRun',
  'readMark',
  'conversationList',
);
