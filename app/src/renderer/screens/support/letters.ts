// Sends what was written in a form to the support team, only once, even if the screen is left meanwhile. Text that has
// arrived is removed from the form, also after a restart.
import { lockFields } from '../../controls/locked-form.ts';
import { keepFields, type Kept } from '../../controls/kept-fields.ts';
import { asList, openOrder, type ScreenContext } from '../host/index.ts';
import { findTicket, sendTicket, type SupportTicket } from './tickets.ts';

interface LetterForm extends Pick<Kept, 'fields'> {
  node: HTMLElement;
  /** The message to the support team, made from the fields. */
  letter(): Parameters<typeof sendTicket>[1];
  /** Called when the letter has arrived. */
  arrived(): void;
  failed(failure: unknown): void;
}

export function openLetters(ctx: ScreenContext, name: string, { node, fields, ...form }: LetterForm) {
  /** The tickets from before the letter was sent, to find the letter if no answer came. Undefined before sending. */
  let before: string[] | undefined;
  const left = {
    get: () => (form.letter().subject || form.letter().message ? before : undefined),
    set: (refs: unknown) => void (before = refs ? asList(refs).map(String) : undefined),
  };
  const kept = keepFields(node, { ...ctx.copyOf(name), fields: { ...fields, left } });
  let letGo: (() => void) | undefined;
  const order = openOrder<unknown>(ctx, name, { changed: hold, done: form.arrived, failed: form.failed });

  function hold() {
    if (order.isUnderWay()) letGo ??= lockFields(node);
    else letGo = void letGo?.();
  }
  function end() {
    before = undefined;
    kept.end();
    kept.fill(kept.value());
  }

  ctx.later(0, hold); // locks the form if a letter from before the screen was left is still on its way
  return {
    send(listed: SupportTicket[] = []) {
      const letter = form.letter();
      const refs = listed.map(({ ticket_ref }) => ticket_ref);
      return order.place(() => {
        kept.change({ ...kept.value(), left: refs });
        return kept.send(() => sendTicket(ctx, letter, refs).then(end));
      });
    },
    /**
     * Call this with each new list of tickets. If the list contains the letter that is still in the form, the letter
     * has arrived and only the answer was lost, so the form is emptied.
     */
    listed(now: SupportTicket[]) {
      if (!before || order.isUnderWay() || !findTicket(now, form.letter(), before)) return;
      end();
      form.arrived();
    },
  };
}
