// The routes that this screen calls, and the records made from the answers.
import { route } from '../../../shared/platform-path.ts';
import { newIn, orFound } from '../../shared/unanswered.ts';
import { joined } from '../../words/figures.ts';
import { asList, asNumber, asRecord, asText, texts, type ScreenContext } from '../host/index.ts';

const SUBSCRIPTIONS = '/api/agent-webhooks/subscriptions';

export interface NewWebhook {
  target_url: string;
  /** The agent whose events are sent. Empty for all agents. */
  agent_id: string;
  /** The types of the events that are sent. Empty for all types. */
  event_types: string[];
  description: string;
}

/** A webhook as the platform lists it, without its signing secret. */
export interface WebhookSubscription extends NewWebhook {
  id: string;
  status: 'active' | 'paused';
}

export interface WebhookDelivery {
  status: string;
  event_type: string;
  /** The status with which the address has answered; 0 if there was no answer. */
  response_status: number;
  attempts: number;
  max_attempts: number;
  created_at: string;
  last_error: string;
}

export async function listWebhooks(ctx: ScreenContext) {
  const [listed, offered] = await Promise.all([
    ctx.get(SUBSCRIPTIONS),
    ctx.get('/api/agent-webhooks/event-types'),
  ]);
  return {
    subscriptions: asList(asRecord(listed).subscriptions).map(asRecord).map(readSubscription),
    event_types: asList(asRecord(offered).event_types).map(asText),
  };
}

/** Returns the signing secret, which the platform tells only this once; empty if the answer was lost. */
export function createWebhook(ctx: ScreenContext, webhook: NewWebhook, listed?: WebhookSubscription[]) {
  const made = newIn(
    listed,
    async () => (await listWebhooks(ctx)).subscriptions,
    (one) => one.target_url === webhook.target_url,
  );
  return orFound(
    SUBSCRIPTIONS,
    () => ctx.api('POST', SUBSCRIPTIONS, webhook).then(readMade),
    async () => (await made()) && { id: '', secret: '' },
  );
}

export function rotateSecret(ctx: ScreenContext, id: string) {
  const path = route`/api/agent-webhooks/subscriptions/${id}/rotate-secret`;
  return orFound(
    path,
    () => ctx.api('POST', path).then(readSecret),
    async () => '',
  );
}

export const setStatus = (ctx: ScreenContext, id: string, status: WebhookSubscription['status']) =>
  ctx.api('PATCH', route`/api/agent-webhooks/subscriptions/${id}`, { status });

export const sendTest = (ctx: ScreenContext, id: string) =>
  ctx.api('POST', route`/api/agent-webhooks/subscriptions/${id}/test`);

export const deleteWebhook = (ctx: ScreenContext, id: string) =>
  ctx.api('DELETE', route`/api/agent-webhooks/subscriptions/${id}`);

export async function listDeliveries(ctx: ScreenContext, id: string): Promise<WebhookDelivery[]> {
  const answer = await ctx.get(route`/api/agent-webhooks/deliveries?subscription_id=${id}&limit=30`);
  return asList(asRecord(answer).deliveries).map(asRecord).map(readDelivery);
}

/** The text with which the webhook's row begins. */
export const nameOf = ({ description, target_url }: NewWebhook) => joined(description, target_url);

function readMade(answer: unknown) {
  const { id, secret } = asRecord(asRecord(answer).subscription);
  return { id: asText(id), secret: asText(secret) };
}
const readSecret = (answer: unknown) => readMade(answer).secret;

const readSubscription = (webhook: Record<string, unknown>): WebhookSubscription => ({
  ...texts(webhook, 'id', 'target_url', 'agent_id', 'description'),
  event_types: asList(webhook.event_types).map(asText),
  status: webhook.status === 'active' ? 'active' : 'paused',
});

const readDelivery = (delivery: Record<string, unknown>): WebhookDelivery => ({
  ...texts(delivery, 'status', 'event_type', 'created_at', 'last_error'),
  response_status: asNumber(delivery.response_status),
  attempts: asNumber(delivery.attempts),
  max_attempts: asNumber(delivery.max_attempts),
});
