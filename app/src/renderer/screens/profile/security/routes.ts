// The routes of the security tab. Secrets and codes are never written to the disk.
import { route } from '../../../../shared/platform-path.ts';
import { orFound } from '../../../shared/unanswered.ts';
import { asList, asNumber, asRecord, asText, listIn, texts, type ScreenContext } from '../../host/index.ts';

export interface AccountSecurity {
  mfa: { enabled: boolean; enabled_at: string; recovery_codes_left: number; remembered_devices: number };
  settings: { require_mfa_collaborators: boolean; idle_timeout_minutes: number };
  idle_timeout_choices: number[];
  sessions: SignInSession[];
  events: SecurityEvent[];
}

export interface SignInSession {
  id: string;
  device: string;
  /** Whether this is the sign-in of this app. */
  current: boolean;
  country: string;
  ip: string;
  last_seen_at: string;
}

export interface SecurityEvent {
  created_at: string;
  event: string;
  result: string;
  country: string;
  ip: string;
}

export interface MfaEnrollment {
  otpauth_uri: string;
  secret: string;
}

export async function readSecurity(ctx: ScreenContext): Promise<AccountSecurity> {
  const security = asRecord(await ctx.get('/api/auth/security'));
  const [mfa, settings] = [asRecord(security.mfa), asRecord(security.settings)];
  const choices = asList(security.idle_timeout_choices).map(asNumber);
  return {
    mfa: {
      enabled: mfa.enabled === true,
      enabled_at: asText(mfa.enabled_at),
      recovery_codes_left: asNumber(mfa.recovery_codes_left),
      remembered_devices: asNumber(mfa.remembered_devices),
    },
    settings: {
      require_mfa_collaborators: settings.require_mfa_collaborators === true,
      idle_timeout_minutes: asNumber(settings.idle_timeout_minutes),
    },
    idle_timeout_choices: choices.length ? choices : [0],
    sessions: listIn(security, 'sessions')
      .map(asRecord)
      .map((session) => ({
        ...texts(session, 'id', 'device', 'country', 'ip', 'last_seen_at'),
        current: session.current === true,
      })),
    events: listIn(security, 'events').map((event) =>
      texts(event, 'created_at', 'event', 'result', 'country', 'ip'),
    ),
  };
}

export const saveSecuritySettings = (ctx: ScreenContext, change: Partial<AccountSecurity['settings']>) =>
  ctx.api('PUT', '/api/auth/security/settings', change);

export async function startEnrollment(ctx: ScreenContext): Promise<MfaEnrollment> {
  const { otpauth_uri, secret } = asRecord(await ctx.api('ASK', '/api/auth/mfa/enroll/start'));
  return { otpauth_uri: asText(otpauth_uri), secret: asText(secret) };
}

const readCodes = (answer: unknown) => listIn(answer, 'recovery_codes').map(asText);

/** Returns the recovery codes, which the platform tells only this once; empty if the answer was lost. */
export function confirmEnrollment(ctx: ScreenContext, code: string) {
  const path = '/api/auth/mfa/enroll/confirm';
  return orFound(
    path,
    () => ctx.api('POST', path, { code }).then(readCodes),
    async () => ((await readSecurity(ctx)).mfa.enabled ? [] : undefined),
  );
}

export function newRecoveryCodes(ctx: ScreenContext, code: string) {
  const path = '/api/auth/mfa/recovery-codes';
  return orFound(
    path,
    () => ctx.api('POST', path, { code }).then(readCodes),
    async () => [],
  );
}

/** Six digits are a code from the phone; anything else is a recovery code. */
export const disableTwoStep = (ctx: ScreenContext, code: string) =>
  ctx.api('SET', '/api/auth/mfa/disable', /^\d{6}$/.test(code) ? { code } : { recovery_code: code });

export const forgetDevices = (ctx: ScreenContext) => ctx.api('SET', '/api/auth/mfa/devices/forget');

export const revokeOthers = (ctx: ScreenContext) => ctx.api('SET', '/api/auth/sessions/revoke-others');

export const revokeSession = (ctx: ScreenContext, id: string) =>
  ctx.api('SET', route`/api/auth/sessions/${id}/revoke`);
