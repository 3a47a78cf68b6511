// The outcome of a test message, which the platform treats as a campaign with one recipient.
import { asList, asRecord, texts } from '../../screens/host/index.ts';

export type TestSend = ReturnType<typeof readTest>;

export function readTest(answer: unknown) {
  const { campaign, recipients } = asRecord(answer);
  return {
    ...texts(campaign, 'id', 'status', 'sender_phone_number_id', 'sender_waba_id', 'last_error'),
    recipient: texts(
      asList(recipients)[0],
      ...(['status', 'delivery_status', 'delivered_at', 'read_at', 'provider_message_id'] as const),
      ...(['delivery_error_message', 'error_message'] as const),
    ),
  };
}

export type TestOutcome = 'delivered' | 'failed' | 'accepted' | 'queued';

export function outcomeOf({ status, recipient }: Pick<TestSend, 'status' | 'recipient'>): TestOutcome {
  const { delivery_status, delivered_at, read_at } = recipient;
  if (['delivered', 'read'].includes(delivery_status) || delivered_at || read_at) return 'delivered';
  if (delivery_status === 'failed' || ['failed', 'skipped'].includes(recipient.status) || status === 'failed')
    return 'failed';
  return recipient.status === 'sent' || recipient.provider_message_id ? 'accepted' : 'queued';
}

export const isFinal = (outcome: TestOutcome) => outcome === 'delivered' || outcome === 'failed';

export const errorOf = ({ recipient, last_error }: TestSend) =>
  recipient.delivery_error_message || recipient.error_message || last_error;
