// Agent webhooks: messages in a business's conversations are sent to the owner's addresses.
import { randomUUID } from 'node:crypto';
import type { Business } from '../businesses/businesses.ts';
import { perBusiness, sentIds } from '../businesses/collection.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { openDeliveries } from '../server/deliveries.ts';
import { asText, limitOf, Refusal, type Call, type Routes } from '../server/routes.ts';
import { bakeryWebhooks, newSecret, type Webhook } from './ready-webhooks.ts';

const EVENT_TYPES = ['conversation.created', 'message.created', 'message.completed'];

/** A webhook without its secret. The platform shows a secret only once, right after it has created that secret. */
const listed = ({ secret: _secret, deliveries: _deliveries, ...rest }: Webhook) => rest;
const withSecret = (webhook: Webhook) => ({
  body: { subscription: { ...listed(webhook), secret: webhook.secret } },
});

export function open({ server, businesses, conversationStore }: Ground) {
  const { deliver, retryAfter, end } = openDeliveries();
  const opened = new Map<Business, Webhook[]>();
  const webhooksOf = perBusiness(businesses, (business) => {
    const webhooks = business.id === 'business-bakery' ? bakeryWebhooks(server.address) : [];
    opened.set(business, webhooks);
    return webhooks;
  });

  function webhookOf(call: Call, wanted: unknown = call.ids.id) {
    const webhook = webhooksOf(call).find(({ id }) => id === wanted);
    if (!webhook) throw new Refusal(404, 'Webhook not found');
    return webhook;
  }

  function send(webhook: Webhook, eventType: string, data: object) {
    const stillExists = () => [...opened.values()].flat().includes(webhook);
    webhook.deliveries.unshift(deliver(webhook, eventType, data, stillExists));
  }

  function tell(eventType: string, data: { agent_id: string }) {
    const [, webhooks = []] =
      [...opened].find(([{ agents }]) => agents.some(({ id }) => id === data.agent_id)) ?? [];
    for (const webhook of webhooks) {
      const { status, agent_id, event_types } = webhook;
      const wantsIt = !event_types.length || event_types.includes(eventType);
      if (status === 'active' && wantsIt && ['', data.agent_id].includes(agent_id))
        send(webhook, eventType, data);
    }
  }

  conversationStore.onWritten(({ id, agent_id }, messages, isNew) => {
    const about = { agent_id, conversation_id: id };
    if (isNew) tell('conversation.created', about);
    for (const { role, content } of messages) {
      const data = { ...about, role, content };
      tell('message.created', data);
      if (role === 'assistant') tell('message.completed', data);
    }
  });

  const routes: Routes = {
    'GET /api/agent-webhooks/event-types': (call) => {
      businesses.openBusiness(call);
      return { body: { event_types: EVENT_TYPES } };
    },
    'GET /api/agent-webhooks/subscriptions': (call) => ({
      body: { subscriptions: webhooksOf(call).map(listed) },
    }),
    'POST /api/agent-webhooks/subscriptions': (call) => {
      const webhooks = webhooksOf(call);
      const target_url = asText(call.body.target_url);
      if (!/^https?:\/\//i.test(target_url) || !URL.canParse(target_url))
        throw new Refusal(422, 'Enter a full web address that starts with http or https.');
      const event_types = sentIds(call, 'event_types');
      if (event_types.some((type) => !EVENT_TYPES.includes(type)))
        throw new Refusal(422, 'Unknown event type');
      const webhook: Webhook = {
        id: randomUUID(),
        target_url,
        secret: newSecret(),
        agent_id: call.body.agent_id ? businesses.agentOf(call, call.body.agent_id).id : '',
        event_types,
        description: asText(call.body.description),
        status: 'active',
        deliveries: [],
      };
      webhooks.unshift(webhook);
      return withSecret(webhook);
    },
    'PATCH /api/agent-webhooks/subscriptions/{id}': (call) => {
      const status = asText(call.body.status);
      if (!['active', 'paused'].includes(status)) throw new Refusal(422, 'A webhook is active or paused');
      return { body: { subscription: listed(Object.assign(webhookOf(call), { status })) } };
    },
    'POST /api/agent-webhooks/subscriptions/{id}/rotate-secret': (call) =>
      withSecret(Object.assign(webhookOf(call), { secret: newSecret() })),
    'POST /api/agent-webhooks/subscriptions/{id}/test': (call) => {
      send(webhookOf(call), 'ping', {});
      return { body: { ok: true } };
    },
    'DELETE /api/agent-webhooks/subscriptions/{id}': (call) => {
      const webhooks = webhooksOf(call);
      webhooks.splice(webhooks.indexOf(webhookOf(call)), 1);
      return { body: { ok: true } };
    },
    'GET /api/agent-webhooks/deliveries': (call) => {
      const { deliveries } = webhookOf(call, call.query.get('subscription_id'));
      return { body: { deliveries: deliveries.slice(0, limitOf(call, 50)) } };
    },
    'POST /practice/hooks/{name}': () => ({ body: { received: true } }),
  };

  return { routes, controls: { retryAfter }, end } satisfies Area;
}
