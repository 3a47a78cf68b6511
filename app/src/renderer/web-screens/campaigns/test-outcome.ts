// What became of a test message: a campaign with one recipient.
import { asList, asRecord, asText } from '../../screens/host/index.ts';

export type TestSend = ReturnType<typeof readTest>;

const textsOf = <Key extends string>(value: unknown, ...keys: Key[]) =>
  Object.fromEntries(keys.map((key) => [key, asText(asRecord(value)[key])])) as Record<Key, string>;

export function readTest(answer: unknown) {
  const { campaign, recipients } = asRecord(answer);
  return {
    ...textsOf(campaign, 'id', 'status', 'sender_phone_number_id', 'sender_waba_id', 'last_error'),
    recipient: textsOf(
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
