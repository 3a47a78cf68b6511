// Two-step sign-in, the devices on which the owner is signed in, and the log of security events.
import { practiceAccounts, type Account } from '../accounts/accounts.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html } from '../server/page.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { readyEvents } from './ready-events.ts';
import { twoStepOf, type TwoStep } from './two-step.ts';

interface Security {
  enrolling?: TwoStep;
  on?: TwoStep;
  enabledAt: string | null;
  devices: number;
  settings: { require_mfa_collaborators: boolean; idle_timeout_minutes: number };
}

export function open({ accounts }: Ground) {
  const { accountOf, signInOf, signIns, withTwoSteps } = accounts;
  const kept = new Map<string, Security>();
  signIns.eventsOf(practiceAccounts[0]!.id).push(...readyEvents());

  function securityOf({ id }: Account): Security {
    const security = kept.get(id) ?? {
      enabledAt: null,
      devices: 0,
      settings: { require_mfa_collaborators: false, idle_timeout_minutes: 0 },
    };
    kept.set(id, security);
    return security;
  }

  function describe(call: Call) {
    const account = accountOf(call);
    const { on, enabledAt, devices, settings } = securityOf(account);
    const current = signInOf(call);
    const own = signIns.of(account.id).map((signIn) => ({
      id: signIn.id,
      device: signIn.device,
      current: signIn === current,
      country: signIn.country,
      ip: signIn.ip,
      last_seen_at: signIn.last_seen_at,
    }));
    return {
      mfa: {
        enabled: !!on,
        enabled_at: enabledAt,
        recovery_codes_left: on?.recoveryCodesLeft() ?? 0,
        remembered_devices: devices,
      },
      settings,
      idle_timeout_choices: [0, 15, 60, 120, 480],
      sessions: own.sort((one, other) => Number(other.current) - Number(one.current)),
      events: signIns.eventsOf(account.id),
    };
  }

  function twoStep(call: Call): TwoStep {
    const { on } = securityOf(accountOf(call));
    if (!on) throw new Refusal(409, 'Two-step sign-in is off');
    return on;
  }

  const noted = (call: Call, event: string, body: object = { ok: true }) => {
    signIns.note(accountOf(call).id, event);
    return { body };
  };

  const routes: Routes = {
    'GET /api/auth/security': (call) => ({ body: describe(call) }),
    'PUT /api/auth/security/settings': (call) => {
      const { settings } = securityOf(accountOf(call));
      const { require_mfa_collaborators, idle_timeout_minutes } = call.body;
      if (typeof require_mfa_collaborators === 'boolean')
        settings.require_mfa_collaborators = require_mfa_collaborators;
      if (typeof idle_timeout_minutes === 'number') settings.idle_timeout_minutes = idle_timeout_minutes;
      return noted(call, 'security_settings_change');
    },
    'POST /api/auth/mfa/enroll/start': (call) => {
      const account = accountOf(call);
      const enrolling = twoStepOf(account.email);
      securityOf(account).enrolling = enrolling;
      return noted(call, 'mfa_enroll_start', { otpauth_uri: enrolling.address, secret: enrolling.secret });
    },
    'POST /api/auth/mfa/enroll/confirm': (call) => {
      const account = accountOf(call);
      const security = securityOf(account);
      const { enrolling } = security;
      if (!enrolling) throw new Refusal(409, 'No enrolment has begun');
      enrolling.takeCode(asText(call.body.code));
      Object.assign(security, { on: enrolling, enrolling: undefined, enabledAt: timeNow(), devices: 2 });
      withTwoSteps.add(account.id);
      return noted(call, 'mfa_enroll', { recovery_codes: enrolling.renewRecoveryCodes() });
    },
    'POST /api/auth/mfa/disable': (call) => {
      const { code, recovery_code } = call.body;
      const on = twoStep(call);
      if (recovery_code) on.takeRecoveryCode(asText(recovery_code));
      else on.takeCode(asText(code));
      const account = accountOf(call);
      Object.assign(securityOf(account), { on: undefined, enabledAt: null, devices: 0 });
      withTwoSteps.delete(account.id);
      return noted(call, 'mfa_disable');
    },
    'POST /api/auth/mfa/recovery-codes': (call) => {
      const on = twoStep(call);
      on.takeCode(asText(call.body.code));
      return noted(call, 'mfa_recovery_codes_new', { recovery_codes: on.renewRecoveryCodes() });
    },
    'POST /api/auth/mfa/devices/forget': (call) => {
      securityOf(accountOf(call)).devices = 0;
      return noted(call, 'mfa_devices_forget');
    },
    'POST /api/auth/sessions/revoke-others': (call) => {
      const { id } = accountOf(call);
      const own = signInOf(call);
      signIns.end((signIn) => signIn.ownerId === id && signIn !== own);
      return noted(call, 'sessions_revoke_all');
    },
    'POST /api/auth/sessions/{id}/revoke': (call) => {
      const { id } = accountOf(call);
      const wanted = signIns.of(id).find((signIn) => signIn.id === call.ids.id);
      if (!wanted) throw new Refusal(404, 'This sign-in has ended already');
      signIns.end((signIn) => signIn === wanted);
      return noted(call, 'session_revoke');
    },
  };

  const secretOf = (email: string) => {
    const account = practiceAccounts.find((one) => one.email === email);
    const { on, enrolling } = account ? securityOf(account) : {};
    return enrolling ?? on;
  };
  const section = () => html`
    <h2>Two-step sign-in</h2>
    ${practiceAccounts.map(
      ({ email }) => html`<p>${email}: ${secretOf(email)?.currentCode() ?? 'no code, it is off'}</p>`,
    )}
  `;
  return { routes, section } satisfies Area;
}
