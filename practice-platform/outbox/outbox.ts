// Mails to people outside, such as codes and invitations, which are only recorded. Areas send by `shared(openOutbox)`.
import { timeNow } from '../server/routes.ts';

export function openOutbox() {
  const mails: { to: string; text: string; at: string }[] = [];
  return {
    /** Newest first. */
    mails,
    send: (to: string, text: string) => void mails.unshift({ to, text, at: timeNow() }),
  };
}
