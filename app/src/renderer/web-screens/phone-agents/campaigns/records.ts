// Reads what the platform answers about calling campaigns. Unknown fields of settings are kept and sent back.
import { asList, asNumber, asRecord, asText, textList, texts } from '../../../screens/host/index.ts';

/** A sentence of the platform in both of its languages. */
export interface Bilingual {
  he: string;
  en: string;
}

export interface SpeechVoiceChoice {
  provider: string;
  model: string;
  voice: string;
  pace?: number;
  say_as?: unknown;
}

export interface CampaignAgentSettings {
  /** "dynamic" for an agent that talks freely to reach its goal, "flow" for one that follows a published flow. */
  kind: string;
  profile_id: string;
  business_name: string;
  agent_name: string;
  goal: string;
  knowledge: string;
  talking_points: string[];
  questions: string[];
  style: string;
  callback_number: string;
  /** Null for the standard voice of the service that holds the conversation. */
  speech: SpeechVoiceChoice | null;
}

export interface OpeningVariant {
  id: string;
  name: string;
  weight: number;
  opening: string;
  guidance: string;
  voice: string;
}

export interface CampaignOutcome {
  id: string;
  label: string;
  success: boolean;
}

export interface CallingWindow {
  /** Days of the week. 0 is Monday. */
  days: number[];
  start: string;
  end: string;
}

export interface VoiceCampaignConfig {
  name: string;
  purpose: string;
  language: string;
  agent: CampaignAgentSettings;
  outcomes: CampaignOutcome[];
  variants: OpeningVariant[];
  caller_numbers: string[];
  timezone: string;
  windows: CallingWindow[];
  max_concurrent: number;
  calls_per_second: number;
  max_attempts: number;
  retry_after_minutes: number;
  max_call_seconds: number;
  budget_usd: number;
  require_consent: boolean;
}

export type VoiceCampaign = ReturnType<typeof readCampaign>;
export type CampaignState = ReturnType<typeof readState>;
export type VoiceCampaignOptions = ReturnType<typeof readOptions>;
export type VoiceCampaignSafety = VoiceCampaignOptions['safety'];
export type SpeechVoice = VoiceCampaignOptions['speech_voices'][number];
export type CampaignContact = ReturnType<typeof readContact>;
export type CostEstimate = ReturnType<typeof readEstimate>;
export type CampaignStatsSnapshot = ReturnType<typeof readStats>;
export type RehearsalCall = ReturnType<typeof readRehearsal>;
export type ContactImportPreview = ReturnType<typeof readPreview>;
export type ContactImportResult = ReturnType<typeof readResult>;
export type ConsentAttestation = ReturnType<typeof readAttestation>;
export type DoNotCallEntry = ReturnType<typeof readEntry>;

const numbersOf = <Key extends string>(record: Record<string, unknown>, ...keys: Key[]) =>
  Object.fromEntries(keys.map((key) => [key, asNumber(record[key])])) as Record<Key, number>;

/** Reads a record of counts, such as the number of contacts in each state. */
const countsOf = (value: unknown): Record<string, number> =>
  Object.fromEntries(Object.entries(asRecord(value)).map(([code, count]) => [code, asNumber(count)]));

function readBilingual(value: unknown): Bilingual | undefined {
  const { he, en } = texts(value, 'he', 'en');
  return he || en ? { he, en } : undefined;
}

export function readConfig(value: unknown): VoiceCampaignConfig {
  const config = asRecord(value);
  const agent = asRecord(config.agent);
  return {
    ...config,
    ...texts(config, 'name', 'purpose', 'language', 'timezone'),
    ...numbersOf(config, 'max_concurrent', 'calls_per_second', 'max_attempts', 'retry_after_minutes'),
    ...numbersOf(config, 'max_call_seconds', 'budget_usd'),
    require_consent: config.require_consent === true,
    agent: {
      ...agent,
      ...texts(agent, 'kind', 'profile_id', 'business_name', 'agent_name', 'goal', 'knowledge', 'style'),
      ...texts(agent, 'callback_number'),
      talking_points: textList(agent.talking_points),
      questions: textList(agent.questions),
      speech: asText(asRecord(agent.speech).voice) ? (agent.speech as SpeechVoiceChoice) : null,
    },
    outcomes: asList(config.outcomes).map((one) => {
      const outcome = asRecord(one);
      return { ...outcome, ...texts(outcome, 'id', 'label'), success: outcome.success === true };
    }),
    variants: asList(config.variants).map((one) => {
      const variant = asRecord(one);
      return {
        ...variant,
        ...texts(variant, 'id', 'name', 'opening', 'guidance', 'voice'),
        weight: asNumber(variant.weight),
      };
    }),
    caller_numbers: textList(config.caller_numbers),
    windows: asList(config.windows).map((one) => {
      const window = asRecord(one);
      return { ...window, ...texts(window, 'start', 'end'), days: asList(window.days).map(Number) };
    }),
  };
}

function readState(value: unknown) {
  const state = asRecord(value);
  return {
    ...texts(state, 'status', 'status_reason'),
    status_message: readBilingual(state.status_message),
  };
}

export function readCampaign(value: unknown) {
  const campaign = asRecord(value);
  const config = readConfig(campaign.config);
  return {
    id: asText(campaign.id),
    name: asText(campaign.name) || config.name,
    ...readState(campaign),
    /** Sent back unchanged when the campaign is saved. */
    version: campaign.version,
    config,
    counters: numbersOf(asRecord(campaign.counters), 'contacts', 'answered'),
  };
}

export const readCampaigns = (answer: unknown) => asList(asRecord(answer).campaigns).map(readCampaign);

export function readOptions(answer: unknown) {
  const options = asRecord(answer);
  const safety = asRecord(options.safety);
  return {
    flows: asList(options.flows).map((flow) => texts(flow, 'id', 'name')),
    numbers: textList(options.numbers),
    capacity: numbersOf(asRecord(options.capacity), 'lines', 'calls_per_second'),
    speech_voices: asList(options.speech_voices).map((one) => {
      const voice = asRecord(one);
      return { ...texts(voice, 'voice', 'label', 'provider', 'model'), pace: asNumber(voice.pace) };
    }),
    voices: textList(options.voices),
    model: asText(asRecord(options.engine).model),
    calls_enabled: options.calls_enabled !== false,
    safety: {
      applies: safety.applies === true,
      marketing_to_israeli_numbers: safety.marketing_to_israeli_numbers === true,
      new_account: safety.new_account === true,
      ...numbersOf(safety, 'max_contacts_per_campaign', 'dials_per_day'),
      recipient_hours: texts(safety.recipient_hours, 'start', 'end'),
    },
  };
}

function readContact(value: unknown) {
  const contact = asRecord(value);
  return {
    ...texts(contact, 'id', 'name', 'phone', 'status', 'outcome', 'consent_source'),
    attempts: asNumber(contact.attempts),
    summary: asText(asRecord(contact.outcome_detail).summary),
  };
}

export const readContacts = (answer: unknown) => asList(asRecord(answer).contacts).map(readContact);

export function readEstimate(answer: unknown) {
  const estimate = asRecord(answer);
  const assumptions = asRecord(estimate.assumptions);
  return {
    ...numbersOf(estimate, 'expected_cost_usd', 'expected_answered', 'cost_per_answered_usd'),
    ...numbersOf(estimate, 'hours_to_finish'),
    ...numbersOf(assumptions, 'answer_rate', 'minutes_per_answered'),
    isReferencePrice: assumptions.engine_cost_source === 'reference',
  };
}

/** Reads an amount of money; undefined for an unknown one, which isn't the same as 0. */
const moneyOf = (value: unknown) => (value === null || value === undefined ? undefined : asNumber(value));

export function readStats(answer: unknown) {
  const stats = asRecord(answer);
  const totals = asRecord(stats.totals);
  return {
    campaign: readState(stats.campaign),
    totals: {
      ...numbersOf(totals, 'contacts', 'consented', 'attempts', 'answered', 'answer_rate', 'successes'),
      ...numbersOf(totals, 'success_rate', 'budget_usd'),
      cost_usd: moneyOf(totals.cost_usd),
      cost_per_success_usd: moneyOf(totals.cost_per_success_usd),
    },
    by_status: countsOf(stats.by_status),
    by_outcome: countsOf(stats.by_outcome),
    active_calls: asList(stats.active_calls).map((call) =>
      texts(call, 'call_id', 'name', 'phone', 'answered_at', 'variant'),
    ),
    variants: asList(stats.variants).map((one) => {
      const variant = asRecord(one);
      return {
        variant: asText(variant.variant),
        ...numbersOf(variant, 'contacts', 'answer_rate', 'success_rate'),
        cost_usd: moneyOf(variant.cost_usd),
      };
    }),
  };
}

function readRehearsal(value: unknown) {
  const call = asRecord(value);
  return {
    ...texts(call, 'call_id', 'created_at', 'status'),
    duration_seconds: asNumber(call.duration_seconds),
    voice_moved: call.voice_moved ? texts(call.voice_moved, 'why', 'to') : undefined,
    transcript: asList(call.transcript).map((turn) => texts(turn, 'role', 'text')),
  };
}

export const readRehearsals = (answer: unknown) => asList(asRecord(answer).calls).map(readRehearsal);

export function readPreview(answer: unknown) {
  const preview = asRecord(answer);
  return {
    valid: asNumber(preview.valid),
    invalid: asList(preview.invalid).map((row) => texts(row, 'row', 'value', 'reason')),
    rows: asList(preview.preview).map((one, at) => {
      const row = asRecord(one);
      return {
        id: String(at),
        ...texts(row, 'name', 'phone'),
        consent: row.consent === true,
        fields: Object.entries(asRecord(row.fields)).map(([name, value]) => `${name}: ${asText(value)}`),
      };
    }),
  };
}

export const readResult = (answer: unknown) =>
  numbersOf(asRecord(answer), 'added', 'duplicates', 'do_not_call', 'invalid_count');

export function readAttestation(answer: unknown) {
  const attestation = asRecord(answer);
  const confirmed = asRecord(attestation.attestation);
  return {
    applies: attestation.applies !== false,
    valid: attestation.valid === true,
    ...texts(attestation, 'reason', 'version', 'text'),
    confirmed: { created_at: asText(confirmed.created_at), contacts: asNumber(confirmed.contacts) },
  };
}

const readEntry = (value: unknown) => texts(value, 'phone', 'source', 'created_at');

export const readDoNotCall = (answer: unknown) => asList(asRecord(answer).numbers).map(readEntry);
