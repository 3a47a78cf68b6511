// Records of an account's calling campaigns. Money is in whole US cents.

export interface Contact {
  id: string;
  name: string;
  phone: string;
  /** What the imported list says about the person in its other columns, by column name. */
  fields: Record<string, string>;
  consent: boolean;
  consent_source: string;
  status: 'pending' | 'dialing' | 'in_call' | 'done' | 'dnc' | 'skipped' | 'failed';
  attempts: number;
  outcome: string;
  summary: string;
  /** Id of the variant of the agent's opening words. */
  variant: string;
  wasAnswered: boolean;
  cents: number;
  /** Earliest time for the next call. */
  due: number;
  updated: number;
}

export interface Config {
  name: string;
  purpose: string;
  language: string;
  agent: { business_name: string; agent_name: string; goal: string; callback_number: string } & Record<
    string,
    unknown
  >;
  outcomes: { id: string; label: string; success: boolean }[];
  variants: { id: string; name: string; weight: number }[];
  caller_numbers: string[];
  timezone: string;
  windows: { days: number[]; start: string; end: string }[];
  max_concurrent: number;
  calls_per_second: number;
  max_attempts: number;
  retry_after_minutes: number;
  max_call_seconds: number;
  budget_usd: number;
  require_consent: boolean;
}

export interface Rehearsal {
  call_id: string;
  created_at: string;
  status: string;
  duration_seconds: number;
  voice_moved?: { why: string; to: string };
  transcript: { role: string; text: string }[];
}

export interface Campaign {
  id: string;
  owner: string;
  version: number;
  config: Config;
  status: 'draft' | 'running' | 'paused' | 'stopped' | 'completed';
  reason: string;
  contacts: Contact[];
  /** Grows whenever people are added to the contacts, or their consent changes. */
  listVersion: number;
  attestation?: { created_at: string; contacts: number; purpose: string; listVersion: number };
  rehearsals: Rehearsal[];
}

interface Forbidden {
  phone: string;
  source: 'owner' | 'call';
  created_at: string;
}

export interface Calling {
  /** Newest first. */
  campaigns: Campaign[];
  doNotCall: Forbidden[];
}

export const isMarketing = ({ purpose }: Config) => purpose === 'marketing';
export const acceptedSources = ['form', 'written', 'existing_customer'];
export const isLeft = ({ status }: Contact) => ['pending', 'dialing', 'in_call'].includes(status);

/** Marks the remaining people of a campaign as skipped, because it was stopped for good. */
export function callNobodyElse(contacts: Contact[]) {
  for (const one of contacts)
    if (one.status === 'pending') Object.assign(one, { status: 'skipped', outcome: 'canceled' });
}

export function forbid(
  { doNotCall }: Calling,
  phone: string,
  source: Forbidden['source'],
  created_at: string,
) {
  if (doNotCall.every((one) => one.phone !== phone)) doNotCall.unshift({ phone, source, created_at });
}
