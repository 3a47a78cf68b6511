// What the owner did last, and which calls belong to it: those that it begins and those that follow from their answers,
// whatever the owner does meanwhile.
import { onCall, type Call } from '../shared/qv2.ts';

/** `carriedOut` hears of each call that went well, with its act. The answer notes the next act. */
export function followActs<Act>(first: Act, carriedOut: (act: Act, call: Call) => void) {
  let latest = first;
  let resumed: Act | undefined;
  onCall((call) => {
    const act = resumed ?? latest;
    function resume() {
      resumed = act; // the caller goes on before the next task
      void scheduler.postTask(() => (resumed = undefined), { priority: 'user-blocking' });
    }
    call.answer.then(() => {
      resume();
      carriedOut(act, call);
    }, resume);
  });
  return (act: Act) => {
    latest = act;
    resumed = undefined;
  };
}
