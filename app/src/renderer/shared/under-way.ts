// Keeps track of actions in this window that have no answer yet, for buttons, forms, dialogs and screens.

/** Identifies an action: by the control that was pressed, the form that is being sent, or a text. */
type Thing = object | string;

interface Begun {
  /** Aborted when the action has its answer. */
  answered: AbortController;
  isSent: boolean;
}

const all = new Map<Thing, Begun>();

export const isUnderWay = (thing: Thing): boolean => all.has(thing);

/** A signal that fires when the action has its answer; undefined if the action isn't under way. */
export const answerTo = (thing: Thing): AbortSignal | undefined => all.get(thing)?.answered.signal;

/** Marks an action as under way until the returned function is called. `isSent` is for a form that is being sent. */
export function markUnderWay(thing: Thing, { isSent = false } = {}): () => void {
  const begun = { answered: new AbortController(), isSent };
  all.set(thing, begun);
  return () => {
    if (all.get(thing) === begun) all.delete(thing);
    begun.answered.abort();
  };
}

/** Runs `work`, unless the same action is already under way; then `once` returns undefined. */
export async function once<Answer>(
  thing: Thing,
  work: () => Answer | Promise<Answer>,
): Promise<Answer | undefined> {
  if (isUnderWay(thing)) return undefined;
  const end = markUnderWay(thing);
  try {
    return await work();
  } finally {
    end();
  }
}

/** The pressed controls within `box` whose actions have no answer yet. */
export const controlsUnderWay = (box: Element): HTMLElement[] =>
  [...all.keys()].filter(
    (thing): thing is HTMLElement =>
      thing instanceof HTMLElement && thing.matches('button, a, input, select') && box.contains(thing),
  );

/** A signal that fires when the form sent from within `box` has its answer; undefined if no form is being sent. */
export function sentFrom(box: Element): AbortSignal | undefined {
  for (const [thing, { answered, isSent }] of all)
    if (isSent && thing instanceof Element && box.contains(thing)) return answered.signal;
  return undefined;
}
