// A letter from a form to its arrival: it leaves once, also when the owner looks elsewhere meanwhile, and what has arrived
// no longer stands in the form as if it hadn't.
import { holdFields } from '../../controls/held-form.ts';
import { takeTyped } from '../../controls/typed-texts.ts';
import { openOrder, type ScreenContext } from '../host/index.ts';
import { findTicket, sendTicket, type SupportTicket } from './tickets.ts';

type Letter = Parameters<typeof sendTicket>[1];

interface LetterForm {
  node(): HTMLElement;
  texts: (HTMLInputElement | HTMLTextAreaElement)[];
  /** They are empty again. */
  arrived(): void;
  failed(failure: unknown): void;
}

export function openLetters(ctx: ScreenContext, name: string, form: LetterForm) {
  const tries = ctx.begun<{ last?: { letter: Letter; listed?: SupportTicket[] } }>(`letter: ${name}`, {});
  let letGo: (() => void) | undefined;
  const order = openOrder<unknown>(ctx, name, { changed: hold, done: arrived, failed: form.failed });

  function hold() {
    if (order.isUnderWay()) letGo ??= holdFields(form.node());
    else letGo = void letGo?.();
  }
  function arrived() {
    tries.last = undefined;
    for (const text of form.texts) {
      takeTyped(text);
      text.value = '';
    }
    form.arrived();
  }

  ctx.later(0, hold); // who comes back finds it on its way
  return {
    send(letter: Letter, listed?: SupportTicket[]) {
      tries.last = { letter, listed };
      return order.place(() => sendTicket(ctx, letter, listed));
    },
    /** The list may hold by now what got no answer. */
    listed(now: SupportTicket[]) {
      const { last } = tries;
      if (last && !order.isUnderWay() && findTicket(now, last.letter, last.listed)) arrived();
    },
  };
}
