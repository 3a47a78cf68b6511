import { asList, asNumber, asRecord, asText } from '../../../screens/host/index.ts';
import type { VoiceAgentProfile } from '../records.ts';

/**
 * The phone numbers with which the account can make calls, and the services that can hold the conversation ("engines").
 */
export interface PhoneOptions {
  enabled: boolean;
  /** The owner's own phone number, if it is verified. */
  owner_phone: string;
  numbers: string[];
  conversation_engine: string;
  conversation_engines: string[];
  /** Whether calls are free for this account. */
  charge_exempt: boolean;
  price_cents_per_minute: number;
  billing_increment_seconds: number;
  max_call_minutes: number;
}

export function readPhoneOptions(answer: unknown): PhoneOptions {
  const options = asRecord(answer);
  return {
    enabled: options.enabled === true,
    owner_phone: asText(options.owner_phone),
    numbers: asList(options.numbers).map(asText),
    conversation_engine: asText(options.conversation_engine),
    conversation_engines: asList(options.conversation_engines).map(asText),
    charge_exempt: options.charge_exempt === true,
    price_cents_per_minute: asNumber(options.price_cents_per_minute),
    billing_increment_seconds: asNumber(options.billing_increment_seconds),
    max_call_minutes: asNumber(options.max_call_minutes),
  };
}

/** The engine selected at first: one of those offered, since the list shows only these; "native" if there are none. */
export const firstEngine = ({ conversation_engine, conversation_engines: offered }: PhoneOptions): string =>
  [conversation_engine, 'native'].find((engine) => offered.includes(engine)) ?? offered[0] ?? 'native';

export type Blocker = 'unsaved' | 'paused' | 'unpublished' | 'phone_off' | 'no_owner_phone' | 'no_line';

/** The first reason that prevents a test call, if any. Until `options` are loaded, only the agent is checked. */
export function testCallBlocker(
  { enabled, published_id }: Pick<VoiceAgentProfile, 'enabled' | 'published_id'>,
  isDirty: boolean,
  options: PhoneOptions | undefined,
  line: string,
): Blocker | undefined {
  if (isDirty) return 'unsaved';
  if (!enabled) return 'paused';
  if (!published_id) return 'unpublished';
  if (!options) return undefined;
  if (!options.enabled) return 'phone_off';
  if (!options.owner_phone) return 'no_owner_phone';
  return line ? undefined : 'no_line';
}
