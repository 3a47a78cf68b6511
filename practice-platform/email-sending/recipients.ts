// People who have confirmed with a code that they want mail from the account's apps.
import { randomInt, randomUUID } from 'node:crypto';
import type { Ground } from '../ground.ts';
import { openOutbox } from '../outbox/outbox.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';

interface Verification {
  id: string;
  email: string;
  label: string;
  code: string;
}

export function recipientRoutes({ accounts: { accountOf }, shared }: Ground) {
  const outbox = shared(openOutbox);
  const added = new Map<string, { id: string; email: string; label: string; source: string }[]>([
    [
      'owner-dana',
      [{ id: 'recipient-books', email: 'books@practice.example', label: 'Bookkeeper', source: 'code' }],
    ],
  ]);
  const pending = new Map<string, Verification>();

  function standing(call: Call) {
    const { id, email } = accountOf(call);
    const waiting = pending.get(id);
    return {
      recipients: [{ id: `recipient-${id}`, email, source: 'account_email' }, ...(added.get(id) ?? [])],
      pending: waiting ? { id: waiting.id, email: waiting.email } : null,
    };
  }

  const routes: Routes = {
    'GET /api/email-verification/status': (call) => ({ body: standing(call) }),
    'POST /api/email-verification/send-code': (call) => {
      const { id } = accountOf(call);
      const email = asText(call.body.email).trim();
      if (!/^[^@\s]+@[^@\s]+$/.test(email)) throw new Refusal(400, 'Enter a valid email address');
      const code = String(randomInt(100_000, 1_000_000));
      const verification = { id: randomUUID(), email, label: asText(call.body.label), code };
      pending.set(id, verification);
      outbox.send(email, `Your code is ${code}`);
      return { body: { verification: { id: verification.id, email } } };
    },
    'POST /api/email-verification/verify-code': (call) => {
      const { id } = accountOf(call);
      const waiting = pending.get(id);
      if (waiting?.id !== call.body.verification_id || waiting?.code !== call.body.code)
        throw new Refusal(400, 'Wrong code');
      pending.delete(id);
      const { email, label } = waiting!;
      added.set(id, [...(added.get(id) ?? []), { id: randomUUID(), email, label, source: 'code' }]);
      return { body: { ...standing(call), recipient: { email } } };
    },
    'DELETE /api/email-verification/recipients/{id}': (call) => {
      const { id } = accountOf(call);
      const own = added.get(id) ?? [];
      if (!own.some((one) => one.id === call.ids.id)) throw new Refusal(404, 'Recipient not found');
      added.set(
        id,
        own.filter((one) => one.id !== call.ids.id),
      );
      return { body: standing(call) };
    },
  };
  return { routes, outbox };
}
