// Records the mails to people outside, such as codes and invitations, and sends none of them. Areas record a mail with
// `shared(openOutbox)`.
import { timeNow } from '../server/routes.ts';

export function openOutbox() {
  const mails: { to: string; text: string; at: string }[] = [];
  return {
    /** Newest first. */
    mails,
    send: (to: string, text: string) => void mails.unshift({ to, text, at: timeNow() }),
  };
}
