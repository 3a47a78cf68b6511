// The bakery's webhooks at the start. The first one points to the practice platform itself, so that the owner's test
// message for it arrives.
import { randomBytes, randomUUID } from 'node:crypto';
import { MAX_ATTEMPTS, type Delivery, type Receiver } from '../server/deliveries.ts';
import { timeIn } from '../server/routes.ts';

export interface Webhook extends Receiver {
  id: string;
  agent_id: string;
  event_types: string[];
  description: string;
  status: string;
  /** Newest first. */
  deliveries: Delivery[];
}

export const newSecret = () => `whsec_${randomBytes(24).toString('hex')}`;

const past = (hoursAgo: number, event_type: string, more: Partial<Delivery> = {}): Delivery => ({
  id: randomUUID(),
  event_type,
  status: 'delivered',
  response_status: 200,
  attempts: 1,
  max_attempts: MAX_ATTEMPTS,
  last_error: '',
  created_at: timeIn(-hoursAgo),
  ...more,
});

const givenUp = (response_status: number, last_error: string) =>
  ({ status: 'dead', attempts: MAX_ATTEMPTS, response_status, last_error }) as const;

export const bakeryWebhooks = (platform: string): Webhook[] => [
  {
    id: 'webhook-orders',
    target_url: `${platform}/practice/hooks/orders`,
    secret: newSecret(),
    agent_id: 'agent-noa',
    event_types: ['conversation.created', 'message.completed'],
    description: 'Customer chats to the order board',
    status: 'active',
    deliveries: [
      past(0.4, 'message.completed'),
      past(0.5, 'conversation.created'),
      past(5, 'message.completed', { attempts: 2 }),
      past(26, 'message.completed', givenUp(503, 'The address answered 503 Service Unavailable')),
      past(27, 'conversation.created'),
    ],
  },
  {
    id: 'webhook-archive',
    target_url: 'https://archive.olivestreet.example/hooks/agents',
    secret: newSecret(),
    agent_id: '',
    event_types: [],
    description: 'Archive for the accountant',
    status: 'paused',
    deliveries: [
      past(190, 'message.created', givenUp(0, 'No answer within 5 seconds')),
      past(215, 'message.created'),
    ],
  },
];
