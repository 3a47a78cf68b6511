// What a contact was sent and did, as the platform records it.
import { asList, asNumber, asRecord, texts } from '../../../screens/host/index.ts';
import type { Speech } from '../../runtime/index.ts';

export type ContactActivityEvent = ReturnType<typeof readEvent>;

function readEvent(value: unknown) {
  const observation = asRecord(asRecord(value).observation);
  return {
    ...texts(
      value,
      ...(['id', 'kind', 'occurred_at', 'title', 'body', 'content_source', 'channel'] as const),
      ...(['status', 'delivery_status', 'error', 'url', 'ip_address', 'user_agent', 'campaign_id'] as const),
    ),
    isObserved: !!Object.keys(observation).length,
    observedBy: texts(observation, 'source').source,
  };
}

export const readContactEvents = (answer: unknown) => ({
  events: asList(asRecord(answer).events).map(readEvent),
  count: asNumber(asRecord(answer).count),
});

/** Kinds of activity, in the order of the selector. */
export const activityKinds = (say: Speech['say']): Record<string, string> => ({
  all: say('All activity'),
  joined: say('Joined'),
  messages: say('All messages'),
  sent: say('Sent'),
  delivered: say('Delivered'),
  read: say('Read'),
  failed: say('Failed'),
  replies: say('Replies'),
  lists: say('Lists'),
  workflows: say('Workflows'),
  conversions: say('Reported purchases & conversions'),
  opened: say('Observed email opens'),
  clicked: say('Observed clicks'),
});

export const outcomeWords = (say: Speech['say']): Record<string, string> => ({
  reply_no_match: say('Reply did not match the configured conditions'),
  reply_matched: say('Reply continued to the next step'),
  message_sent: say('Message sent'),
  message_failed: say('Message failed'),
});

export const conversionWords = (say: Speech['say']): Record<string, string> => ({
  purchase: say('Reported purchase'),
  refund: say('Reported refund'),
  lead: say('Reported lead'),
});

export const observationSources = (say: Speech['say']): Record<string, string> => ({
  external_provider_report: say('External messaging provider report'),
  authenticated_source_report: say('Connected source report — not bank verification'),
  email_delivery_log: say('Send log'),
  provider_webhook: say('Delivery provider report'),
  tracked_url_request: say('Tracked link request'),
});
