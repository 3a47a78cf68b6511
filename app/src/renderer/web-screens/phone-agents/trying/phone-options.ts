import { asList, asNumber, asRecord, asText } from '../../../screens/host/index.ts';
import type { VoiceAgentProfile } from '../records.ts';

/** What the account may call with. */
export interface PhoneOptions {
  enabled: boolean;
  /** The owner's own number, once it's verified. */
  owner_phone: string;
  /** The business's lines. */
  numbers: string[];
  conversation_engine: string;
  conversation_engines: string[];
  /** An operator's account, whose calls cost nothing. */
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

/** The engine that a test call starts with: always one that is offered, since that is what the list shows. */
export const firstEngine = ({ conversation_engine, conversation_engines: offered }: PhoneOptions): string =>
  [conversation_engine, 'native'].find((engine) => offered.includes(engine)) ?? offered[0] ?? 'native';

export type Blocker = 'unsaved' | 'paused' | 'unpublished' | 'phone_off' | 'no_owner_phone' | 'no_line';

/** The first thing that a test call needs and doesn't have. What the account has counts once it is known. */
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
