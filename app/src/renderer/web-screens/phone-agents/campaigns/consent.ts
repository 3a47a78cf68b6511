// When a campaign may call the people on its list. The platform decides; these rules predict what it would refuse.
import { asRecord, asText } from '../../../screens/host/index.ts';
import type { Speech } from '../../runtime/index.ts';
import { errorCode } from '../errors.ts';
import { labelOf, platformSentence, type Say } from './labels.ts';
import type { CampaignContact } from './records.ts';

export const callPurpose = (purpose: string) => (purpose === 'marketing' ? 'marketing' : 'service');

/** The sources that count as consent to marketing calls. */
export const acceptedConsentSources = ['form', 'written', 'existing_customer'];

export const consentSourceLabel = (source: string, say: Say) =>
  labelOf(
    {
      form: () => say('An online form'),
      written: () => say('Written consent'),
      existing_customer: () => say('Existing customers'),
      list_upload: () => say('A consent column in the list'),
      none: () => say('Not stated'),
    },
    source || 'none',
    say,
  );

const toBeCalled = ['pending', 'dialing', 'in_call'];

export type ConsentSummary = ReturnType<typeof consentSummary>;

export function consentSummary(contacts: Pick<CampaignContact, 'status' | 'consent_source' | 'phone'>[]) {
  const bySource: Record<string, number> = {};
  for (const { consent_source } of contacts)
    bySource[consent_source || 'none'] = (bySource[consent_source || 'none'] ?? 0) + 1;
  const left = contacts.filter(({ status }) => toBeCalled.includes(status));
  return {
    total: contacts.length,
    bySource,
    missing: left.filter(({ consent_source }) => !acceptedConsentSources.includes(consent_source)).length,
    israeli: left.filter(({ phone }) => phone.startsWith('+972')).length,
  };
}

interface AttestationState {
  purpose: string;
  campaignPurpose: string;
  confirmed: boolean;
  version: string;
  text: string;
  summary: ConsentSummary;
  marketingToIsraeli?: boolean;
}

/** The first reason for which the campaign can't start yet, as a code; empty if there is none. */
export function attestationBlocker({
  purpose,
  campaignPurpose,
  confirmed,
  version,
  text,
  summary,
  marketingToIsraeli = false,
}: AttestationState): string {
  if (!version || !text.trim()) return 'attestation_unavailable';
  if (callPurpose(purpose) !== callPurpose(campaignPurpose)) return 'attestation_purpose_mismatch';
  if (!summary.total) return 'no_contacts_to_call';
  if (callPurpose(purpose) === 'marketing') {
    if (summary.missing) return 'marketing_consent_source_missing';
    if (summary.israeli && !marketingToIsraeli) return 'il_marketing_needs_keypress_opt_out';
  }
  return confirmed ? '' : 'attestation_not_confirmed';
}

export const attestationBody = (purpose: string, version: string) => ({
  purpose: callPurpose(purpose),
  confirmed: true,
  text_version: version,
});

/** The sentence for a code of the platform; empty if there is none. */
export function consentCodeText(code: string, say: Say): string {
  const texts: Record<string, string> = {
    attestation_required: say('Confirm that the people on this list agreed to be called.'),
    consent_source_required: say('Choose where these people agreed to be called. Marketing calls need it.'),
    attestation_unavailable: say('The consent statement isn’t available right now. Try again later.'),
    attestation_purpose_mismatch: say(
      'This campaign was set up for the other type of calls. Choose its purpose here, or edit the campaign.',
    ),
    no_contacts_to_call: say('This campaign has no contacts to call. Add a list first.'),
    marketing_consent_source_missing: say(
      'Some people on the list have no consent source, so marketing calls can’t start.',
    ),
    il_marketing_needs_keypress_opt_out: say(
      'The list has Israeli numbers, which can be called for service only.',
    ),
  };
  return texts[code] ?? '';
}

/** The platform's own sentence for a failure, else the app's sentence for its code, else an empty text. */
export function campaignErrorText(
  error: unknown,
  speech: Pick<Speech, 'say' | 'lang' | 'localizeError'>,
): string {
  const detail = asRecord(asRecord(error).detail);
  const sentence = { he: asText(detail.message_he), en: asText(detail.message) };
  return platformSentence(sentence, consentCodeText(errorCode(error), speech.say), speech);
}
