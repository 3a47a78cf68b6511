// The sender of one app: what is known of it, what the owner has typed, and the changes, which run one at a time.
import { errorText, openAddress, type ScreenContext } from '../../host/index.ts';
import { t } from '../words.ts';
import { senderRoutes, type EmailProviderStatus, type SenderDraft } from './routes.ts';
import {
  CONSENTS,
  EMPTY_PROFILE,
  isProfileReady,
  normalizeGmail,
  REQUIRED_FIELDS,
  type DeliveryMode,
  type SenderField,
} from './sender-rules.ts';

export type Sender = ReturnType<typeof openSender>;

/** `draw` shows the whole again. `life` ends with the screen, or when another app is chosen. */
export function openSender(ctx: ScreenContext, app: string, life: AbortSignal, draw: () => void) {
  const routes = senderRoutes(ctx, app);
  const state = {
    status: undefined as EmailProviderStatus | undefined,
    mode: 'gmail_oauth' as DeliveryMode,
    step: 1,
    profile: { ...EMPTY_PROFILE },
    consents: {} as Record<string, boolean>,
    /** Of the short way, which asks for one consent only. */
    quickConsent: false,
    notice: undefined as { text: string; isFailure: boolean } | undefined,
    loadError: '',
    busy: false,
  };
  /** What the owner changed since the last save. No answer of the platform lays itself over that. */
  const touched = { fields: new Set<string>(), consents: new Set<string>(), mode: false };
  let painted = '';

  function takeStatus(status: EmailProviderStatus) {
    state.status = status;
    state.loadError = '';
    const { onboarding, gmail } = status;
    const fill = (from: Record<string, unknown>) => {
      for (const [name, value] of Object.entries(from))
        if (!touched.fields.has(name))
          state.profile[name] = name in EMPTY_PROFILE ? String(value ?? '') : value;
    };
    if (onboarding) {
      if (!touched.mode)
        state.mode = onboarding.delivery_mode === 'custom_domain' ? 'custom_domain' : 'gmail_oauth';
      fill(onboarding.profile);
      const given = new Set([...Object.keys(state.consents), ...Object.keys(onboarding.consents)]);
      for (const name of given)
        if (!touched.consents.has(name)) state.consents[name] = !!onboarding.consents[name];
    } else if (gmail.connected) {
      const { sender_name, sender_email, reply_to } = state.profile;
      fill({
        sender_name: sender_name || gmail.name,
        sender_email: sender_email || gmail.email,
        reply_to: reply_to || gmail.email,
      });
    }
  }

  async function load() {
    if (state.notice?.isFailure) state.notice = undefined;
    try {
      const status = await routes.read();
      if (life.aborted) return;
      takeStatus(status);
    } catch (failure) {
      if (life.aborted) return;
      state.loadError = errorText(failure);
    }
    // an answer that changes nothing leaves the field alone in which the owner is writing
    const now = JSON.stringify([state.status, state.loadError, state.notice]);
    if (now !== painted) draw();
    painted = now;
  }

  async function run(work: () => Promise<unknown>) {
    if (state.busy) return;
    state.busy = true;
    state.notice = undefined;
    draw();
    try {
      await work();
    } catch (failure) {
      state.notice = { text: errorText(failure), isFailure: true };
    }
    state.busy = false;
    if (!life.aborted) draw();
  }

  const say = (text: string, isFailure = false) => void (state.notice = { text, isFailure });
  const draft = (): SenderDraft => {
    const { mode: delivery_mode, profile, consents } = state;
    return structuredClone({ delivery_mode, profile, consents });
  };
  /** What the owner has changed since it was `sent` stays touched. */
  function settle(sent: SenderDraft) {
    for (const name of touched.fields)
      if (state.profile[name] === sent.profile[name]) touched.fields.delete(name);
    for (const name of touched.consents)
      if (state.consents[name] === sent.consents[name]) touched.consents.delete(name);
    touched.mode = state.mode !== sent.delivery_mode;
  }

  const gmailAddress = () => normalizeGmail(state.profile.sender_email);
  const gmail = () =>
    state.status?.gmail ?? { connected: false, email: '', name: '', needs_reconnect: false };
  const isAccepted = () => !!state.status?.onboarding?.accepted && !!state.status.onboarding.delivery_mode;
  const requiredFields = () => state.status?.required_profile_fields ?? REQUIRED_FIELDS;

  return {
    state,
    load,
    gmail,
    gmailAddress,
    isAccepted,
    requiredFields,
    isGmailConnected() {
      const { connected, needs_reconnect, email } = gmail();
      return connected && !needs_reconnect && !!gmailAddress() && gmailAddress() === normalizeGmail(email);
    },
    isProfileReady: () => isProfileReady(state.profile, requiredFields()),
    areConsentsReady: () =>
      (state.status?.required_consents ?? CONSENTS).every((name) => state.consents[name]),

    type(name: SenderField, text: string) {
      state.profile[name] = text;
      touched.fields.add(name);
    },
    consent(name: string, given: boolean) {
      state.consents[name] = given;
      touched.consents.add(name);
    },
    setMode(mode: DeliveryMode) {
      state.mode = mode;
      touched.mode = true;
      draw();
    },
    goTo(step: number) {
      state.step = Math.max(1, step);
      draw();
    },

    /** In the owner's browser. What comes of it shows once the window has the focus again. */
    connectGmail() {
      if (gmailAddress()) {
        void openAddress(routes.consentPage);
        say(t('acc_profile_email_in_browser'));
      } else say(t('emailSender.invalidGmail'), true);
      draw();
    },
    activateGmail: () =>
      run(async () => {
        const { email, name } = gmail();
        const sent = draft();
        await routes.activateGmail({
          sender_name: state.profile.sender_name || name,
          sender_email: state.profile.sender_email || email,
          accept_responsible_sending: isAccepted() || state.quickConsent,
        });
        settle(sent);
        await load();
        say(t('emailSender.activated'));
      }),
    disconnectGmail: () =>
      run(async () => {
        await routes.disconnectGmail();
        if (state.status)
          state.status.gmail = { connected: false, email: '', name: '', needs_reconnect: false };
        say(t('emailSender.disconnected'));
      }),
    saveDraft: () =>
      run(async () => {
        const sent = draft();
        const onboarding = await routes.saveDraft(sent);
        if (state.status) state.status.onboarding = onboarding;
        settle(sent);
        say(t('acc_profile_ses_draft_saved'));
      }),
    complete: () =>
      run(async () => {
        const sent = draft();
        await routes.complete(sent);
        settle(sent);
        await load();
        const isDomain = sent.delivery_mode === 'custom_domain';
        say(t(isDomain ? 'acc_profile_ses_saved_domain' : 'acc_profile_ses_active'));
      }),
    setSending: (enabled: boolean) => run(() => routes.setSending(enabled).then(load)),
    checkDomain: (domain: string) => run(() => routes.checkDomain(domain).then(load)),
    manageDns: (domain: string) => run(() => routes.manageDns(domain).then(load)),
  };
}
