// A sender on the business's own domain: the details that the owner fills in (`PROFILE`), the rules that the owner
// accepts, and the domain's DNS records.
import { route } from '../../../../shared/platform-path.ts';
import { asList, asRecord, asText, texts } from '../../../screens/host/index.ts';
import type { Speech } from '../../runtime/index.ts';
import type { Request } from '../request.ts';

export const PROFILE = [
  ...(['business_name', 'website', 'physical_address', 'sender_name', 'sender_email', 'reply_to'] as const),
  ...(['sending_purpose', 'audience_source', 'expected_monthly_volume'] as const),
] as const;

type ProfileField = (typeof PROFILE)[number] | 'domain';
export type SenderProfile = Record<ProfileField, string>;

export const fieldNames = (say: Speech['say']): Record<ProfileField, string> => ({
  business_name: say('Business name'),
  website: say('Business website (if any)'),
  physical_address: say('Physical business address'),
  sender_name: say('Sender name'),
  sender_email: say('Sender email'),
  reply_to: say('Reply-to email (optional)'),
  sending_purpose: say('What will you send?'),
  audience_source: say('How did recipients join?'),
  expected_monthly_volume: say('Expected monthly volume'),
  domain: say('Domain'),
});

export const consentTexts = (say: Speech['say']): Record<string, string> => ({
  permission_based: say('I only email recipients who opted in or whom I may lawfully contact.'),
  no_purchased_lists: say('I will not use purchased, scraped, or unauthorized lists.'),
  unsubscribe: say(
    'Every marketing email will include a clear unsubscribe option and a valid business address.',
  ),
  honor_opt_out: say('I will promptly honor opt-outs, bounces, and complaints and will not bypass blocks.'),
  prohibited_content: say('I will not send spam, impersonation, fraud, illegal, or prohibited content.'),
  monitoring_and_suspension: say(
    'I understand delivery metrics may be monitored and sending may be suspended to protect the platform.',
  ),
  terms: say(
    'I accept the Terms and Privacy Policy and remain responsible for my content and recipient lists.',
  ),
});

interface DnsRecord {
  type: string;
  name: string;
  value: string;
}

export type ProviderStatus = ReturnType<typeof readProviderStatus>;

function readProviderStatus(answer: unknown) {
  const status = asRecord(answer);
  const { profile, delivery_mode, accepted } = asRecord(status.onboarding);
  const { connected, email } = asRecord(status.gmail);
  const names = (value: unknown) => (Array.isArray(value) ? value.map(asText) : undefined);
  return {
    profile: Object.fromEntries(
      [...PROFILE, 'domain'].map((key) => [key, asText(asRecord(profile)[key])]),
    ) as SenderProfile,
    mode: asText(delivery_mode),
    isAccepted: accepted === true,
    domains: asList(status.domains).map((one) => ({
      domain: asText(asRecord(one).domain),
      isVerified: asRecord(one).verified_for_sending === true,
      records: asList(asRecord(one).dns_records).map((record): DnsRecord =>
        texts(record, 'type', 'name', 'value'),
      ),
    })),
    isReady: status.ready === true,
    isOffered: status.ses_runtime_enabled !== false,
    isSending: status.sending_enabled === true,
    gmail: connected === true ? asText(email) : '',
    requiredFields:
      names(status.required_profile_fields) ??
      [...PROFILE, 'domain'].filter((key) => key !== 'website' && key !== 'reply_to'),
    requiredConsents: names(status.required_consents),
  };
}

export function domainSetup(request: Request, app: string) {
  const base = route`/api/apps/${app}/email-provider`;
  const post = (path: string, body: object = {}) =>
    request((base + path) as typeof base, { method: 'POST', body });
  const set = (path: string, body: object = {}) =>
    request((base + path) as typeof base, { method: 'SET', body });
  return {
    status: async () => readProviderStatus(await request(base)),
    complete: (profile: SenderProfile, consents: Record<string, boolean>) =>
      post('/onboarding/complete', { delivery_mode: 'custom_domain', profile, consents }),
    activateGoogle: (sender_name: string, sender_email: string) =>
      post('/gmail/activate', { sender_name, sender_email, accept_responsible_sending: true }),
    /** The address of the page where Google asks for the owner's consent. */
    googlePage: async (expected: string) =>
      asText(
        asRecord(
          await request(
            route`/api/integrations-config/gmail/oauth/url?purpose=email_sender&expected_email=${expected}`,
            { headers: { 'X-App-Id': app } },
          ),
        ).url,
      ),
    turnOn: () => set('/ses/enabled', { enabled: true }),
    connect: (domain: string) => post(route`/ses/domains/${domain}/managed-dns`),
    check: (domain: string) => set(route`/ses/domains/${domain}/refresh`),
    /** Lets campaigns send from this domain. */
    useForMarketing: () =>
      request(route`/api/audience/email/domain/use`, { method: 'SET', body: { app_id: app } }),
  };
}

export type DomainSetup = ReturnType<typeof domainSetup>;

/** Instructions that the owner can pass on to whoever manages the domain. */
export const administratorText = (domain: string, records: DnsRecord[], say: Speech['say']) =>
  [
    say('Please connect {0} for email sending in Zevovozo.', [domain]),
    say(
      'Add the following records in DNS management. Do not delete existing records or change website or mailbox routing. Review any existing record with the same name before changing it.',
    ),
    ...records.map(({ type, name, value }) =>
      [type, `${say('Name')}: ${name}`, `${say('Value')}: ${value}`].join('\n'),
    ),
    say('After adding the records, return to Zevovozo and check the connection.'),
  ].join('\n\n');
