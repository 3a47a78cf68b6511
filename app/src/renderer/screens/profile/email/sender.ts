// The email sender of one app: its stored data, the owner's unsaved input, and the changes, which run one at a time.
import { mergeBeforeSave } from '../../../controls/save-over.ts';
import { openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { canonicalMailbox } from '../../../shared/mailbox.ts';
import { errorText, lifeOf, openAddress, readUpToDate, type ScreenContext } from '../../host/index.ts';
import { t, type ProfileWord } from '../words.ts';
import { senderRoutes, type EmailProviderStatus, type SenderDraft } from './routes.ts';
import {
  CONSENTS,
  EMPTY_PROFILE,
  fieldWords,
  isProfileReady,
  REQUIRED_FIELDS,
  type DeliveryMode,
  type SenderField,
} from './sender-rules.ts';

/** The owner's input in one record: the fields of the profile, each consent under its name, and the mode. */
type Begun = Record<string, unknown>;

const CONSENT = 'consent ';

/** The input that the platform has saved. If it has none yet, the input is filled from the owner's Google account. */
function storedIn({ onboarding, gmail }: EmailProviderStatus): Begun {
  const { profile = {}, consents = {}, delivery_mode } = onboarding ?? {};
  const known = gmail.connected
    ? { sender_name: gmail.name, sender_email: gmail.email, reply_to: gmail.email }
    : {};
  const fields = Object.entries(onboarding ? profile : known).map(([name, value]) => [
    name,
    name in EMPTY_PROFILE ? String(value ?? '') : value,
  ]);
  const given = Object.entries(consents).map(([name, isGiven]) => [CONSENT + name, isGiven]);
  return {
    ...EMPTY_PROFILE,
    ...Object.fromEntries([...fields, ...given]),
    mode: delivery_mode === 'custom_domain' ? delivery_mode : 'gmail_oauth',
    quickConsent: false,
  };
}

export type Sender = ReturnType<typeof openSender>;

/** `draw` repaints everything. `life` is aborted when the screen is left or another app is chosen. */
export function openSender(ctx: ScreenContext, app: string, life: AbortSignal, draw: () => void) {
  const routes = senderRoutes(ctx, app);
  const state = {
    status: undefined as EmailProviderStatus | undefined,
    mode: 'gmail_oauth' as DeliveryMode,
    step: 1,
    profile: { ...EMPTY_PROFILE },
    consents: {} as Record<string, boolean>,
    /** The only consent that the short setup asks for. */
    quickConsent: false,
    notice: undefined as { text: string; isFailure: boolean } | undefined,
    loadError: '',
    busy: false,
  };
  /** The owner's input. Set once the sender was read; reading it again doesn't overwrite what the owner has changed. */
  let copy: WorkingCopy<Begun> | undefined;
  const begun = (): Begun => {
    const { mode, quickConsent, profile, consents } = state;
    const given = Object.entries(consents).map(([name, isGiven]) => [CONSENT + name, isGiven]);
    return { ...profile, ...Object.fromEntries(given), mode, quickConsent };
  };
  function show({ mode, quickConsent, ...fields }: Begun) {
    state.mode = mode as DeliveryMode;
    state.quickConsent = quickConsent === true;
    state.consents = {};
    for (const [name, value] of Object.entries(fields))
      if (name.startsWith(CONSENT)) state.consents[name.slice(CONSENT.length)] = value === true;
      else state.profile[name] = value;
  }
  let painted = '';

  function takeStatus(status: EmailProviderStatus) {
    state.status = status;
    state.loadError = '';
    const now = storedIn(status);
    copy ??= openCopy(ctx.copyOf('sender', app), now);
    show(copy.mergeRecord(now));
  }

  const begin = lifeOf(life).newest();
  async function load() {
    const isWanted = begin();
    if (state.notice?.isFailure) state.notice = undefined;
    try {
      const status = await readUpToDate(routes.read, isWanted);
      if (!isWanted()) return;
      takeStatus(status);
    } catch (failure) {
      if (!isWanted()) return;
      state.loadError = errorText(failure);
    }
    // repainting without need would disturb the field in which the owner is typing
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

  /**
   * Call this before a save, which sends everything: adds what others have changed. If both sides have changed the same
   * field, the owner is asked. Don't save after false: the owner goes on editing.
   */
  async function isWhole(): Promise<boolean> {
    if (!copy) return false;
    const value = await mergeBeforeSave(copy, {
      read: async () => storedIn(await routes.read()),
      nameOf: (field) =>
        field.startsWith(CONSENT)
          ? t(`acc_profile_c_${field.slice(CONSENT.length)}` as ProfileWord)
          : t(field === 'mode' ? 'acc_profile_ses_mode' : fieldWords(field as SenderField)),
      signal: life,
    });
    if (value) show(value);
    return !!value;
  }

  const gmailAddress = () => canonicalMailbox(state.profile.sender_email);
  const gmail = () =>
    state.status?.gmail ?? { connected: false, email: '', name: '', needs_reconnect: false };
  const isAccepted = () => !!state.status?.onboarding?.accepted && !!state.status.onboarding.delivery_mode;
  const requiredFields = () => state.status?.required_profile_fields ?? REQUIRED_FIELDS;

  return {
    state,
    copy: () => copy,
    discard() {
      copy?.end();
      if (copy) show(copy.value());
      draw();
    },
    load,
    gmail,
    gmailAddress,
    isAccepted,
    requiredFields,
    isGmailConnected() {
      const { connected, needs_reconnect, email } = gmail();
      return connected && !needs_reconnect && !!gmailAddress() && gmailAddress() === canonicalMailbox(email);
    },
    isProfileReady: () => isProfileReady(state.profile, requiredFields()),
    areConsentsReady: () =>
      (state.status?.required_consents ?? CONSENTS).every((name) => state.consents[name]),

    type(name: SenderField, text: string) {
      state.profile[name] = text;
      copy?.change(begun());
    },
    consent(name: string, given: boolean) {
      state.consents[name] = given;
      copy?.change(begun());
    },
    consentQuickly(given: boolean) {
      state.quickConsent = given;
      copy?.change(begun());
    },
    setMode(mode: DeliveryMode) {
      state.mode = mode;
      copy?.change(begun());
      draw();
    },
    goTo(step: number) {
      state.step = Math.max(1, step);
      draw();
    },

    /** Opens Google's consent in the browser. The result is read when the owner returns to the window. */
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
        const sent = begun();
        await routes.activateGmail({
          sender_name: state.profile.sender_name || name,
          sender_email: state.profile.sender_email || email,
          accept_responsible_sending: isAccepted() || state.quickConsent,
        });
        copy?.mergeRecord(sent);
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
        if (!(await isWhole())) return;
        const sent = begun();
        const onboarding = await routes.saveDraft(draft());
        if (state.status) state.status.onboarding = onboarding;
        copy?.mergeRecord(sent);
        say(t('acc_profile_ses_draft_saved'));
      }),
    complete: () =>
      run(async () => {
        if (!(await isWhole())) return;
        const sent = begun();
        await routes.complete(draft());
        copy?.mergeRecord(sent);
        await load();
        const isDomain = sent.mode === 'custom_domain';
        say(t(isDomain ? 'acc_profile_ses_saved_domain' : 'acc_profile_ses_active'));
      }),
    setSending: (enabled: boolean) => run(() => routes.setSending(enabled).then(load)),
    checkDomain: (domain: string) => run(() => routes.checkDomain(domain).then(load)),
    manageDns: (domain: string) => run(() => routes.manageDns(domain).then(load)),
  };
}
