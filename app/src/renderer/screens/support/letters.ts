// A letter from a form to its arrival: it leaves once, also when the owner looks elsewhere meanwhile, and what has arrived
// no longer stands in the form as if it hadn't, also after a restart.
import { holdFields } from '../../controls/held-form.ts';
import { keepFields, type Kept } from '../../controls/kept-fields.ts';
import { asList, openOrder, type ScreenContext } from '../host/index.ts';
import { findTicket, sendTicket, type SupportTicket } from './tickets.ts';

interface LetterForm extends Pick<Kept, 'fields'> {
  node: HTMLElement;
  /** What stands in the fields. */
  letter(): Parameters<typeof sendTicket>[1];
  /** The form is empty again. */
  arrived(): void;
  failed(failure: unknown): void;
}

export function openLetters(ctx: ScreenContext, name: string, { node, fields, ...form }: LetterForm) {
  /**
   * Set once the letter has left: the tickets that were there before. It's kept with the letter, which may have arrived
   * without an answer.
   */
  let before: string[] | undefined;
  const left = {
    get: () => (form.letter().subject || form.letter().message ? before : undefined),
    set: (refs: unknown) => void (before = refs ? asList(refs).map(String) : undefined),
  };
  const kept = keepFields(node, { ...ctx.copyOf(name), fields: { ...fields, left } });
  let letGo: (() => void) | undefined;
  const order = openOrder<unknown>(ctx, name, { changed: hold, done: form.arrived, failed: form.failed });

  function hold() {
    if (order.isUnderWay()) letGo ??= holdFields(node);
    else letGo = void letGo?.();
  }
  function end() {
    before = undefined;
    kept.end();
    kept.fill(kept.value());
  }

  ctx.later(0, hold); // who comes back finds it on its way
  return {
    send(listed: SupportTicket[] = []) {
      const letter = form.letter();
      const refs = listed.map(({ ticket_ref }) => ticket_ref);
      return order.place(() => {
        kept.change({ ...kept.value(), left: refs });
        return kept.send(() => sendTicket(ctx, letter, refs).then(end));
      });
    },
    /** The list may hold by now what got no answer. What the owner has changed since is another letter. */
    listed(now: SupportTicket[]) {
      if (!before || order.isUnderWay() || !findTicket(now, form.letter(), before)) return;
      end();
      form.arrived();
    },
  };
}
