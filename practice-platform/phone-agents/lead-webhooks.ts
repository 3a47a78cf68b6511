// Sends each lead, the details that a caller has confirmed in a real call, to another system: the chosen fields,
// signed, in up to eight attempts.
import { createHmac, randomBytes } from 'node:crypto';
import { openDeliveries, type Delivery } from '../server/deliveries.ts';
import type { Ground } from '../ground.ts';
import { sharedStore } from '../shared-store.ts';
import { found, refuse } from '../server/routes.ts';
import type { Lead } from './records.ts';
import { openVoiceStore } from './store.ts';

const MOST_ATTEMPTS = 8;
const statuses = {
  pending: 'queued',
  sending: 'sending',
  delivered: 'accepted',
  failed: 'retry',
  dead: 'failed',
};

interface Webhook {
  version: number;
  url: string;
  enabled: boolean;
  fields: string[];
  secret: string;
  /** Newest first. */
  deliveries: { delivery: Delivery; lead: Lead; isCancelled: boolean }[];
}

export const leadWebhooksOf = sharedStore(openLeadWebhooks);

function openLeadWebhooks({ shared }: Ground) {
  const { workOf } = shared(openVoiceStore);
  const { deliver, retryAfter, end } = openDeliveries(MOST_ATTEMPTS);
  const all = new Map<string, Webhook>();

  function of(profile: string): Webhook {
    const none = { version: 0, url: '', enabled: false, fields: [], secret: '', deliveries: [] };
    const webhook = all.get(profile) ?? none;
    all.set(profile, webhook);
    return webhook;
  }

  function post(webhook: Webhook, lead: Lead) {
    const body = JSON.stringify({
      event: 'lead.confirmed',
      created_at: lead.created_at,
      fields: Object.fromEntries(
        webhook.fields.flatMap((key) => (lead.facts[key] ? [[key, lead.facts[key]]] : [])),
      ),
    });
    const headersFor = (sent: string) => {
      const timestamp = String(Math.floor(Date.now() / 1000));
      return {
        'x-voice-event': lead.id,
        'x-voice-timestamp': timestamp,
        'x-voice-signature': signatureOf(webhook.secret, timestamp, sent),
      };
    };
    const receiver = { target_url: webhook.url, secret: webhook.secret, headersFor };
    const entry = { lead, isCancelled: false } as Webhook['deliveries'][number];
    entry.delivery = deliver(receiver, 'lead.confirmed', {}, () => !entry.isCancelled, body);
    webhook.deliveries.unshift(entry);
  }

  return {
    send(owner: string, leadId: string) {
      const lead = found(workOf(owner).leads, leadId);
      const webhook = of(lead.run.profile_id);
      if (webhook.enabled) post(webhook, lead);
    },
    stateOf(profile: string) {
      const { secret: _, deliveries, ...configuration } = of(profile);
      return {
        configuration,
        disabled: false,
        deliveries: deliveries.map(({ delivery: { id, status, attempts }, isCancelled }) => ({
          ...{ id, attempts },
          status: isCancelled ? 'cancelled' : statuses[status],
        })),
      };
    },
    /** Saves a webhook and returns its secret if that is new. Drops waiting deliveries, not one that is being sent. */
    save(
      profile: string,
      { url, enabled, fields, rotate }: Pick<Webhook, 'url' | 'enabled' | 'fields'> & { rotate: boolean },
    ) {
      const webhook = of(profile);
      const isLocal = /^http:\/\/(127\.0\.0\.1|localhost|\[::1\])[:/]/.test(`${url}/`);
      const isGiven = url || enabled;
      if (isGiven && (!URL.canParse(url) || !(url.startsWith('https://') || isLocal)))
        throw refuse(422, 'invalid_address');
      const isNew = rotate || !webhook.secret;
      for (const entry of webhook.deliveries)
        entry.isCancelled ||= ['pending', 'failed'].includes(entry.delivery.status);
      Object.assign(webhook, { url, enabled, fields, version: webhook.version + 1 });
      if (isNew) webhook.secret = `voice_${randomBytes(24).toString('hex')}`;
      return isNew ? webhook.secret : undefined;
    },
    retry(profile: string, id: unknown) {
      const webhook = of(profile);
      const entry = webhook.deliveries.find(({ delivery }) => delivery.id === id);
      if (!entry) throw refuse(404, 'not_found');
      webhook.deliveries.splice(webhook.deliveries.indexOf(entry), 1);
      post(webhook, entry.lead);
    },
    retryAfter,
    end,
  };
}

/** The value of the header `X-Voice-Signature`. */
const signatureOf = (secret: string, timestamp: string, body: string) =>
  `v1=${createHmac('sha256', secret).update(`${timestamp}.${body}`).digest('hex')}`;
