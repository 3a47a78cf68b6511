// A letter from a form to its arrival: it leaves once, also when the owner looks elsewhere meanwhile, and what has arrived
// no longer stands in the form as if it hadn't.
import { holdFields } from '../../controls/held-form.ts';
import { keepFields, type Kept } from '../../controls/kept-fields.ts';
import { openOrder, type ScreenContext } from '../host/index.ts';
import { findTicket, sendTicket, type SupportTicket } from './tickets.ts';

type Letter = Parameters<typeof sendTicket>[1];

interface LetterForm extends Pick<Kept, 'fields'> {
  node: HTMLElement;
  /** The form is empty again. */
  arrived(): void;
  failed(failure: unknown): void;
}

export function openLetters(ctx: ScreenContext, name: string, { node, fields, ...form }: LetterForm) {
  const kept = keepFields(node, { ...ctx.copyOf(name), fields });
  /** What may have arrived without an answer. */
  const tries = ctx.begun<{ last?: { letter: Letter; listed?: SupportTicket[] } }>(`letter: ${name}`, {});
  let letGo: (() => void) | undefined;
  const order = openOrder<unknown>(ctx, name, { changed: hold, done: form.arrived, failed: form.failed });

  function hold() {
    if (order.isUnderWay()) letGo ??= holdFields(node);
    else letGo = void letGo?.();
  }
  function end() {
    tries.last = undefined;
    kept.end();
    kept.fill(kept.value());
  }

  ctx.later(0, hold); // who comes back finds it on its way
  return {
    send(letter: Letter, listed?: SupportTicket[]) {
      tries.last = { letter, listed };
      return order.place(() => kept.send(() => sendTicket(ctx, letter, listed).then(end)));
    },
    /** The list may hold by now what got no answer. */
    listed(now: SupportTicket[]) {
      const { last } = tries;
      if (!last || order.isUnderWay() || !findTicket(now, last.letter, last.listed)) return;
      end();
      form.arrived();
    },
  };
}
