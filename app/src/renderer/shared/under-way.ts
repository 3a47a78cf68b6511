// What the owner has begun in this window and what has no answer yet. Buttons, forms, dialogs and screens know it from here.

/** By what it is known again: the control that was pressed, the form that is being sent, or words for what was ordered. */
type Thing = object | string;

interface Begun {
  /** Fires when it has its answer. */
  answered: AbortController;
  isSent: boolean;
}

const all = new Map<Thing, Begun>();

export const isUnderWay = (thing: Thing): boolean => all.has(thing);

/** Fires when it has its answer. Nothing while it isn't under way. */
export const answerTo = (thing: Thing): AbortSignal | undefined => all.get(thing)?.answered.signal;

/** Until the returned function is called. `isSent` is for a form: who closes it takes nothing back. */
export function begin(thing: Thing, { isSent = false } = {}): () => void {
  const begun = { answered: new AbortController(), isSent };
  all.set(thing, begun);
  return () => {
    if (all.get(thing) === begun) all.delete(thing);
    begun.answered.abort();
  };
}

/** Does it once: answers nothing, and does nothing, while the same is under way. */
export async function once<Answer>(
  thing: Thing,
  work: () => Answer | Promise<Answer>,
): Promise<Answer | undefined> {
  if (isUnderWay(thing)) return undefined;
  const end = begin(thing);
  try {
    return await work();
  } finally {
    end();
  }
}

/** Fires when what was sent from within `box` has its answer. Nothing while it has sent nothing. */
export function sentFrom(box: Element): AbortSignal | undefined {
  for (const [thing, { answered, isSent }] of all)
    if (isSent && thing instanceof Element && box.contains(thing)) return answered.signal;
  return undefined;
}
