// Runs the painting steps of several features in a fixed order. A feature fills its own step and never calls another's.
import type { ConversationMessages } from '../../../../shared/records/chat.ts';
import type { RunSettled } from '../../../../shared/run-events.ts';

/** `steps` names the painting steps in their order. Each step is called with a `Context`. */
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
            reportError(failure); // the later steps still run
          }
        }
      },
    };
  };

/** The steps after a conversation was opened. They get its messages, or null if it is new or couldn't be read. */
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
  'messagesBeingSent',
  'approvals',
  'waitingMessages',
);

/** The steps after a run of the open conversation has ended or paused. */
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
