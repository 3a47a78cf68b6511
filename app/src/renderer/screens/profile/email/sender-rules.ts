// Checks whether the email sender of an app is fully set up. The platform checks the same.
import type { ProfileWord } from '../words.ts';

export const MODES = ['gmail_oauth', 'custom_domain'] as const;
export type DeliveryMode = (typeof MODES)[number];

/** The fields in the order of the wizard, which asks for the domain after these fields. */
export const FIELDS = [
  'business_name',
  'website',
  'physical_address',
  'sender_name',
  'sender_email',
  'reply_to',
  'sending_purpose',
  'audience_source',
  'expected_monthly_volume',
] as const;

export type SenderField = (typeof FIELDS)[number] | 'domain';

export const REQUIRED_FIELDS: string[] = FIELDS.filter((name) => name !== 'reply_to' && name !== 'website');

export const CONSENTS = [
  'permission_based',
  'no_purchased_lists',
  'unsubscribe',
  'honor_opt_out',
  'prohibited_content',
  'monitoring_and_suspension',
  'terms',
] as const satisfies string[];

export const fieldWords = (name: SenderField): ProfileWord => `acc_profile_f_${name}`;

/** The profile of a sender, perhaps with further fields from the platform, which are sent back unchanged. */
export type SenderProfile = Record<SenderField, string> & Record<string, unknown>;

export const EMPTY_PROFILE: SenderProfile = {
  business_name: '',
  website: '',
  physical_address: '',
  sender_name: '',
  sender_email: '',
  reply_to: '',
  sending_purpose: '',
  audience_source: '',
  expected_monthly_volume: '',
  domain: '',
};

/** Reduces a pasted address to its host. */
export const cleanDomain = (typed: string) =>
  typed
    .trim()
    .replace(/^https?:\/\//i, '')
    .replace(/\/.*/s, '')
    .toLowerCase();

export const senderDomain = ({ sender_email }: SenderProfile) =>
  (sender_email.split('@')[1] ?? '').toLowerCase();

/** Whether the sender writes from the owner's domain, or from a subdomain. */
export function domainMatches(profile: SenderProfile): boolean {
  const own = senderDomain(profile);
  return !!profile.domain && (own === profile.domain || own.endsWith(`.${profile.domain}`));
}

export function isProfileReady(profile: SenderProfile, required: string[]): boolean {
  const { sender_email } = profile;
  return (
    domainMatches(profile) &&
    required.every((name) => String(profile[name] ?? '').trim()) &&
    (!sender_email || sender_email.includes('@'))
  );
}
