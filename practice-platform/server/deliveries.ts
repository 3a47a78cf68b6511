// Webhooks, for every area that sends them: signed, really sent, retried, and finally given up.
import { createHmac, randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { timeNow } from './routes.ts';

export interface Delivery {
  id: string;
  event_type: string;
  /** After "failed" another attempt follows, after "dead" none. */
  status: 'pending' | 'sending' | 'delivered' | 'failed' | 'dead';
  response_status: number;
  attempts: number;
  max_attempts: number;
  last_error: string;
  created_at: string;
}

/**
 * Where a webhook is sent. These fields are read again at each attempt, so a new secret also signs waiting deliveries.
 */
export interface Receiver {
  target_url: string;
  secret: string;
  /** For services that use their own signature headers. */
  headersFor?(body: string): Record<string, string>;
}

export const MAX_ATTEMPTS = 4;
const ANSWER_WITHIN_MS = 5000;

/** The value of the header `X-QVE2-Signature`. */
const signatureOf = (secret: string, body: string | Buffer) =>
  `sha256=${createHmac('sha256', secret).update(body).digest('hex')}`;

export function openDeliveries(mostAttempts = MAX_ATTEMPTS) {
  const ended = new AbortController();
  let firstRetryMs = 2000;

  async function attempt(delivery: Delivery, receiver: Receiver, body: string) {
    const { target_url, secret } = receiver;
    if (!['127.0.0.1', 'localhost', '[::1]'].includes(new URL(target_url).hostname))
      throw new Error('The practice platform delivers only to addresses on this computer');
    const answer = await fetch(target_url, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        ...(receiver.headersFor?.(body) ?? { 'x-qve2-signature': signatureOf(secret, body) }),
      },
      body,
      redirect: 'manual',
      signal: AbortSignal.any([ended.signal, AbortSignal.timeout(ANSWER_WITHIN_MS)]),
    });
    await answer.body?.cancel();
    delivery.response_status = answer.status;
    if (!answer.ok) throw new Error(`The address answered ${answer.status} ${answer.statusText}`);
  }

  async function keepTrying(delivery: Delivery, receiver: Receiver, body: string, isWanted: () => boolean) {
    while (!ended.signal.aborted && isWanted()) {
      Object.assign(delivery, { status: 'sending', response_status: 0, attempts: delivery.attempts + 1 });
      try {
        await attempt(delivery, receiver, body);
        return void Object.assign(delivery, { status: 'delivered', last_error: '' });
      } catch (failure) {
        const { cause, message } = failure as Error;
        Object.assign(delivery, { status: 'failed', last_error: Object(cause).message || message });
      }
      if (delivery.attempts === mostAttempts) break;
      await pause(firstRetryMs * delivery.attempts, undefined, { ref: false });
    }
    delivery.status = 'dead';
  }

  return {
    /** Returns the record at once and updates it as the delivery proceeds. `message` replaces the usual body. */
    deliver(
      receiver: Receiver,
      event_type: string,
      data: object,
      isWanted = () => true,
      message?: string,
    ): Delivery {
      const event = { id: randomUUID(), event_type, created_at: timeNow() };
      const delivery: Delivery = {
        ...event,
        status: 'pending',
        response_status: 0,
        attempts: 0,
        max_attempts: mostAttempts,
        last_error: '',
      };
      void keepTrying(delivery, receiver, message ?? JSON.stringify({ ...event, data }), isWanted);
      return delivery;
    },
    /** Sets the wait before the second attempt. Each further wait is longer by the same time. */
    retryAfter: (ms: number) => void (firstRetryMs = ms),
    end: () => ended.abort(),
  };
}
