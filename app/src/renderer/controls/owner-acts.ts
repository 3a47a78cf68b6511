// What the owner did last: the fields that a press belongs to, and the calls that it begins, with those that follow from
// their answers, whatever the owner does meanwhile.
import { onCall, type Call } from '../shared/qv2.ts';
import { FORM, WRITTEN, type Field } from './field-names.ts';
import { ROW } from './row-beginnings.ts';

/** What is sent by a button of its own. */
const PART = `${FORM}, ${ROW}, [data-id], [data-record]`;
const CHOICE = '[aria-pressed], [aria-expanded], [aria-haspopup], [role=switch], [role=radio], [role=option]';

/** Which fields a control sends or closes: those in its own row or form, or else in the nearest part that holds any. */
export function standingWith(control: Element, box: Element) {
  const part = partAround(control, box);
  return (field: Field) => part.contains(field) || !!field.closest(PART)?.contains(control);
}

function partAround(control: Element, box: Element) {
  const own = control.parentElement?.closest(PART);
  if (own && box.contains(own)) return own;
  let part = control.parentElement;
  while (part && part !== box && !holdsOther(part, control)) part = part.parentElement;
  return part ?? box;
}

const holdsOther = (part: Element, control: Element) =>
  [...part.querySelectorAll(WRITTEN)].some((field) => field !== control);

/** In a menu or a question without a field: it goes on with what has opened it. */
export function isAnswer(control: Element) {
  const asking = control.closest('[popover], dialog.confirm-dialog');
  return !!asking && !asking.querySelector(WRITTEN);
}

/** It shows something else, and takes nothing that was typed. */
export const onlyShows = (control: Element) => control.matches(CHOICE) || leadsOn(control);

export const leadsOn = (control: Element) =>
  control.matches('a, summary, [role=tab]') || !!control.closest('nav, [role=tablist]');

/** `ended` hears of each call with its act, and whether it went well. The answer notes the next act. */
export function followActs<Act>(first: Act, ended: (act: Act, call: Call, isDone: boolean) => void) {
  let latest = first;
  let resumed: Act | undefined;
  onCall((call) => {
    const act = resumed ?? latest;
    function end(isDone: boolean) {
      resumed = act; // the caller goes on before the next task
      void scheduler.postTask(() => (resumed = undefined), { priority: 'user-blocking' });
      ended(act, call, isDone);
    }
    call.answer.then(
      (answer) => end(!(Object(answer).status >= 400)), // web screens get a refusal as an answer
      () => end(false),
    );
  });
  return (act: Act) => {
    latest = act;
    resumed = undefined;
  };
}
