// Labels for a campaign's statuses, outcomes and settings, and formats for its figures.
import { dollars } from '../../../words/figures.ts';
import type { Speech } from '../../runtime/index.ts';
import type { Bilingual, CampaignOutcome } from './records.ts';

export type Say = Speech['say'];
type Labels = Record<string, (say: Say) => string>;

export const labelOf = (labels: Labels, code: string, say: Say) =>
  Object.hasOwn(labels, code) ? labels[code]!(say) : code;

const CAMPAIGN_STATUS_LABELS: Labels = {
  draft: (say) => say('Draft'),
  running: (say) => say('Running'),
  paused: (say) => say('Paused'),
  stopped: (say) => say('Stopped'),
  completed: (say) => say('Completed'),
};

const STATUS_REASON_TEXTS: Labels = {
  budget_reached: (say) => say('Budget reached'),
  all_contacts_done: (say) => say('Every contact was handled'),
  no_balance: (say) => say('Not enough call balance'),
  disabled: (say) => say('Phone calls are switched off'),
  no_agent_number: (say) => say('The caller number is not a platform line'),
  realtime_unavailable: (say) => say('The voice engine is not configured'),
  realtime_key_missing: (say) => say('The voice engine has no active key'),
  voice_out_of_credit: (say) => say('The voice provider is out of credit'),
};

/** The states of a contact, in the order in which the filter lists them. */
export const contactStates = ({ say, t }: Pick<Speech, 'say' | 't'>): Record<string, string> => ({
  pending: say('Waiting'),
  dialing: say('Dialing'),
  in_call: say('In a call'),
  done: t('statusWords.done'),
  dnc: say('Do not call'),
  skipped: say('Skipped'),
  failed: say('Failed'),
});

/** The outcomes that every campaign has, besides those that the owner defines. */
const OUTCOME_LABELS: Labels = {
  no_answer: (say) => say('No answer'),
  busy: (say) => say('Busy'),
  voicemail: (say) => say('Voicemail'),
  failed: (say) => say('Dial failed'),
  canceled: (say) => say('Canceled'),
  talked_no_outcome: (say) => say('Talked, no outcome'),
  opted_out: (say) => say('Opted out'),
  no_consent: (say) => say('No recorded consent'),
  lead_saved: (say) => say('Request saved'),
  dial_error: (say) => say('Dialing error'),
  lost_call: (say) => say('Call lost'),
  ...STATUS_REASON_TEXTS,
};

/** The label of each setting, by the setting's path in the campaign. */
export const CAMPAIGN_FIELD_LABELS: Labels = {
  name: (say) => say('Campaign name'),
  'agent.business_name': (say) => say('Business name'),
  'agent.goal': (say) => say('Call goal'),
  'agent.profile_id': (say) => say('Flow'),
  'agent.callback_number': (say) => say('Call-back number'),
  caller_numbers: (say) => say('Caller numbers'),
  windows: (say) => say('Calling hours'),
  variants: (say) => say('Opening versions'),
  outcomes: (say) => say('Outcomes'),
};

export const campaignStatusLabel = (status: string, say: Say) => labelOf(CAMPAIGN_STATUS_LABELS, status, say);

export const outcomeLabel = (id: string, outcomes: CampaignOutcome[], say: Say) =>
  outcomes.find((one) => one.id === id)?.label || labelOf(OUTCOME_LABELS, id, say);

/** The platform's sentence in the owner's language. If there is none, `ours`, the app's own sentence. */
export function platformSentence(
  { he, en }: Bilingual,
  ours: string,
  { lang, localizeError }: Pick<Speech, 'lang' | 'localizeError'>,
): string {
  if (lang === 'he') return he || ours || en;
  const known = localizeError(en);
  return (lang === 'en' || known !== en ? known : '') || ours || en || he;
}

/** Why a campaign has its status, if possible in the platform's words. A status set by the owner needs no reason. */
export function statusReasonText(
  reason: string,
  message: Bilingual | undefined,
  speech: Pick<Speech, 'say' | 'lang' | 'localizeError'>,
): string {
  const ours = Object.hasOwn(STATUS_REASON_TEXTS, reason) ? STATUS_REASON_TEXTS[reason]!(speech.say) : '';
  if (message) return platformSentence(message, ours, speech);
  return reason === 'owner' ? '' : ours || reason;
}

/** Formats dollars. For cents use `formatUsdCents`. */
export const formatUsd = (amount: number | undefined) =>
  amount === undefined ? '—' : dollars(amount, amount < 100 ? 2 : 0);

export const formatPercent = (fraction: number) => `${Math.round(fraction * 100)}%`;
