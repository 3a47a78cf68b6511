// The platform's routes for the email settings of one of the owner's apps.
import { route } from '../../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText, listIn, type ScreenContext } from '../../host/index.ts';
import { MODES, type DeliveryMode, type SenderProfile } from './sender-rules.ts';

interface Gmail {
  connected: boolean;
  email: string;
  name: string;
  /** Whether the owner has withdrawn the consent at Google. */
  needs_reconnect: boolean;
}

export interface SenderDomain {
  domain: string;
  verified_for_sending: boolean;
  dns_records: { type: string; name: string; value: string }[];
}

interface SenderOnboarding {
  delivery_mode: DeliveryMode | '';
  profile: Record<string, unknown>;
  consents: Record<string, boolean>;
  /** Whether the setup was completed. */
  accepted: boolean;
  status: string;
}

export interface EmailProviderStatus {
  gmail: Gmail;
  onboarding?: SenderOnboarding;
  ses_runtime_enabled: boolean;
  sending_enabled: boolean;
  domains: SenderDomain[];
  tenant: { daily_limit: number; max_send_rate: number };
  /** If set, these two lists replace our default lists. */
  required_profile_fields?: string[];
  required_consents?: string[];
}

export interface SenderDraft {
  delivery_mode: DeliveryMode;
  profile: SenderProfile;
  consents: Record<string, boolean>;
}

export function senderRoutes(ctx: ScreenContext, app: string) {
  const base = route`/api/apps/${app}/email-provider`;
  const post = (path: string, body?: unknown) => ctx.api('POST', base + path, body);
  const set = (path: string, body?: unknown) => ctx.api('SET', base + path, body);
  return {
    read: async () => readStatus(await ctx.get(base)),
    saveDraft: async (draft: SenderDraft) =>
      readOnboarding(asRecord(await ctx.api('PUT', `${base}/onboarding`, draft)).onboarding),
    complete: (draft: SenderDraft) => post('/onboarding/complete', draft),
    activateGmail: (sender: {
      sender_name: string;
      sender_email: string;
      accept_responsible_sending: boolean;
    }) => post('/gmail/activate', sender),
    setSending: (enabled: boolean) => set('/ses/enabled', { enabled }),
    checkDomain: (domain: string) => set(route`/ses/domains/${domain}/refresh`),
    manageDns: (domain: string) => post(route`/ses/domains/${domain}/managed-dns`),
    disconnectGmail: () =>
      ctx.api('SET', '/api/integrations-config/gmail/disconnect?purpose=email_sender', undefined, {
        'X-App-Id': app,
      }),
    /** The page that leads to Google's consent. */
    consentPage: route`/profile?app_id=${app}` + '#email-sending-settings',
  };
}

function readStatus(answer: unknown): EmailProviderStatus {
  const status = asRecord(answer);
  const [gmail, tenant] = [asRecord(status.gmail), asRecord(status.tenant)];
  const names = (value: unknown) => (Array.isArray(value) ? value.map(asText) : undefined);
  return {
    gmail: {
      connected: gmail.connected === true,
      email: asText(gmail.email),
      name: asText(gmail.name),
      needs_reconnect: gmail.needs_reconnect === true,
    },
    onboarding: readOnboarding(status.onboarding),
    ses_runtime_enabled: status.ses_runtime_enabled === true,
    sending_enabled: status.sending_enabled === true,
    domains: listIn(status, 'domains')
      .map(asRecord)
      .map((domain) => ({
        domain: asText(domain.domain),
        verified_for_sending: domain.verified_for_sending === true,
        dns_records: asList(domain.dns_records)
          .map(asRecord)
          .map(({ type, name, value }) => ({ type: asText(type), name: asText(name), value: asText(value) })),
      })),
    tenant: {
      daily_limit: asNumber(tenant.daily_limit) || 200,
      max_send_rate: asNumber(tenant.max_send_rate) || 1,
    },
    required_profile_fields: names(status.required_profile_fields),
    required_consents: names(status.required_consents),
  };
}

function readOnboarding(answer: unknown): SenderOnboarding | undefined {
  if (!answer || typeof answer !== 'object') return undefined;
  const onboarding = asRecord(answer);
  const consents = Object.entries(asRecord(onboarding.consents)).map(([name, given]) => [
    name,
    given === true,
  ]);
  return {
    delivery_mode: MODES.find((mode) => mode === onboarding.delivery_mode) ?? '',
    profile: asRecord(onboarding.profile),
    consents: Object.fromEntries(consents) as Record<string, boolean>,
    accepted: onboarding.accepted === true,
    status: asText(onboarding.status).toLowerCase(),
  };
}
