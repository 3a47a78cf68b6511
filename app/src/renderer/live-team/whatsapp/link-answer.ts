// The platform's answer when the owner asks an agent to write to the owner's phone by WhatsApp.
import { fieldsOf } from '../live-model/records.ts';
import { str } from '../page/text.ts';

export type LinkAnswer =
  | { kind: 'verify' | 'number' }
  | { kind: 'other-account'; phone: string; canMove: boolean; moveNeedsCode: boolean; message: string }
  | { kind: 'delivered'; isTemplate: boolean }
  | { kind: 'public' | 'undelivered'; number: string }
  | { kind: 'refused'; message: string };

export function readLink(data: unknown): LinkAnswer {
  const answer = fieldsOf(data);
  const message = str(answer.message);
  if (answer.needs === 'verify' || answer.needs === 'number') return { kind: answer.needs };
  if (answer.needs === 'other_account') {
    return {
      kind: 'other-account',
      phone: str(answer.phone),
      canMove: answer.can_move === true,
      moveNeedsCode: answer.move_needs_code !== false,
      message,
    };
  }
  if (!answer.ok) return { kind: 'refused', message };
  if (answer.delivered) return { kind: 'delivered', isTemplate: answer.via === 'template' };
  return { kind: answer.linked === false ? 'public' : 'undelivered', number: str(answer.number) };
}

export const digits = (phone: string) => phone.replace(/\D/g, '');

/** Compares the last eight digits, because the beginning can be written in several ways. */
export const isSamePhone = (typed: string, taken: string) =>
  digits(typed).length >= 8 && digits(typed).slice(-8) === digits(taken).slice(-8);
