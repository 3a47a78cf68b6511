// Two-step sign-in. The key for the phone exists only in these elements, while it is shown. The recovery codes stay in
// the window's memory until the owner has copied or saved them.
import { button } from '../../../shared/element.ts';
import { qrSvg } from '../../../shared/qr-code/index.ts';
import { formatNumber } from '../../../words/figures.ts';
import {
  fmtDate,
  h,
  acrossBusinesses,
  repaint,
  uncopiedSecrets,
  guardNewSecret,
  type Child,
  type ScreenContext,
} from '../../host/index.ts';
import { field } from '../../kits/account/index.ts';
import {
  confirmEnrollment,
  disableTwoStep,
  forgetDevices,
  newRecoveryCodes,
  saveSecuritySettings,
  startEnrollment,
  type AccountSecurity,
  type MfaEnrollment,
} from './routes.ts';
import type { SecurityActions } from './security-actions.ts';
import { t, type ProfileWord } from '../words.ts';
import { typedCode } from '../../../shared/typed-code.ts';
import { copyText } from '../../../shared/copy-text.ts';

const CODES_FILE = 'zevovozo-recovery-codes.txt';
const COPIED_MS = 2000;

export function twoStepPanel(ctx: ScreenContext, actions: SecurityActions) {
  const node = h('section.ns-card.ns-stack', { tabIndex: -1 });
  let security: AccountSecurity;
  let enrolling: MfaEnrollment | undefined;
  let codes: string[] | undefined;
  let askFor: '' | 'disable' | 'codes' = '';
  /** The typed code. It stays after a lost connection, but not after the platform has accepted or refused it. */
  let typed = '';
  let isCopied = false;
  const uncopied = uncopiedSecrets(acrossBusinesses(ctx), 'recovery codes', (text) => {
    codes = text.split('\n');
    if (node.hasChildNodes()) paint(); // otherwise the first paint shows the codes
  });

  function paint(next = security) {
    security = next;
    repaint(node, () => [
      h('h2', t('acc_profile_sec_mfa_title')),
      h('p.muted', standing()),
      view(),
      policy(),
    ]);
  }

  function standing() {
    const { enabled, enabled_at, recovery_codes_left } = security.mfa;
    if (!enabled) return t('acc_profile_sec_mfa_offText');
    return t('acc_profile_sec_mfa_onText', {
      date: fmtDate(enabled_at),
      n: formatNumber(recovery_codes_left),
    });
  }

  function view(): Child {
    if (codes) return codesView(codes);
    if (enrolling) return enrollingView(enrolling);
    if (askFor) return codePrompt(askFor);
    return security.mfa.enabled ? onView() : offView();
  }

  /** Paints a changed view and focuses its first control. */
  function enter() {
    paint();
    node.querySelector<HTMLElement>('input:not([type=checkbox]), .primary')?.focus();
  }

  const act = (text: string, work: () => Promise<unknown>, look = '', refused?: ProfileWord) => {
    const made = button(look, text, () => actions.run(work, refused));
    made.disabled = actions.isBusy();
    return made;
  };

  const offView = () =>
    h(
      '.ns-row',
      act(
        t('acc_profile_sec_mfa_turnOn'),
        async () => {
          enrolling = await startEnrollment(ctx);
          actions.afterwards(enter);
        },
        'primary',
      ),
    );

  function onView() {
    const n = security.mfa.remembered_devices;
    const ask = (what: 'disable' | 'codes') => () => {
      askFor = what;
      typed = '';
      enter();
    };
    const forget = n === 1 ? t('profile_forget_device_one') : t('acc_profile_sec_mfa_forgetDevices', { n });
    return h(
      '.ns-row',
      button('', t('acc_profile_sec_mfa_newCodes'), ask('codes')),
      n > 0 &&
        act(forget, async () => {
          await forgetDevices(ctx);
          await actions.reload();
        }),
      button('danger', t('acc_profile_sec_mfa_turnOff'), ask('disable')),
    );
  }

  function enrollingView({ otpauth_uri, secret }: MfaEnrollment) {
    const confirm = act(
      t('acc_profile_sec_mfa_confirm'),
      async () => {
        takeCodes(await guardNewSecret(ctx, () => confirmEnrollment(ctx, typed)));
        enrolling = undefined;
        typed = '';
        await actions.reload();
        actions.afterwards(enter);
      },
      'primary',
      'acc_profile_sec_twoStep_invalid',
    );
    const box = codeBox({ placeholder: '123456', inputMode: 'numeric', maxLength: 12 }, confirm, (text) =>
      text.replace(/\D/g, '').slice(0, 6),
    );
    return h(
      'form.ns-stack',
      { onsubmit: pressing(confirm) },
      h('p', t('acc_profile_sec_mfa_scan')),
      qrCode(otpauth_uri),
      h('p', t('acc_profile_sec_mfa_manual')),
      h('code.ns-code.profile-secret', { dir: 'ltr' }, secret),
      field(t('acc_profile_sec_mfa_enterCode'), box),
      h('.ns-row', confirm, button('', t('cancel'), leave)),
    );
  }

  function takeCodes(told: string[]) {
    if (told.length) uncopied.add(told.join('\n'), { name: t('acc_profile_sec_mfa_title'), of: 'codes' });
    else actions.say(t('profile_codes_lost', { button: t('acc_profile_sec_mfa_newCodes') }), 'error');
  }

  function codePrompt(what: 'disable' | 'codes') {
    const turnsOff = what === 'disable';
    const go = act(
      t(turnsOff ? 'acc_profile_sec_mfa_turnOff' : 'acc_profile_sec_mfa_newCodes'),
      async () => {
        const code = typedCode(typed);
        if (turnsOff) await disableTwoStep(ctx, code);
        else takeCodes(await guardNewSecret(ctx, () => newRecoveryCodes(ctx, code)));
        askFor = typed = '';
        await actions.reload();
        actions.afterwards(enter);
      },
      turnsOff ? 'danger' : 'primary',
      'acc_profile_sec_twoStep_invalid',
    );
    const words = t('acc_profile_sec_mfa_codeToConfirm');
    const box = codeBox({ placeholder: words, maxLength: 16 }, go, (text) => text);
    return h(
      'form.ns-stack',
      { onsubmit: pressing(go) },
      field(t('profile_code'), box),
      h('.ns-row', go, button('', t('cancel'), leave)),
    );
  }

  /** The box for a code. The button `go` is disabled until the code is complete. */
  function codeBox(
    look: { placeholder: string; maxLength: number; inputMode?: string },
    go: HTMLButtonElement,
    clean: (text: string) => string,
  ) {
    const isWhole = () => (look.inputMode ? typed.length === 6 : !!typed.trim());
    const enable = () => void (go.disabled = !isWhole() || actions.isBusy());
    const box = h('input.profile-code', {
      ...look,
      dir: 'ltr',
      autocomplete: 'one-time-code',
      value: typed,
      oninput() {
        typed = clean(box.value);
        if (box.value !== typed) box.value = typed;
        enable();
      },
    });
    enable();
    return box;
  }

  const pressing = (go: HTMLButtonElement) => (event: Event) => {
    event.preventDefault();
    go.click();
  };

  function leave() {
    enrolling = undefined;
    askFor = typed = '';
    enter();
  }

  function codesView(codes: string[]) {
    const text = codes.join('\n');
    async function copy() {
      if (!(await copyText(text))) return;
      uncopied.release(text);
      isCopied = true;
      paint();
      ctx.later(COPIED_MS, () => {
        isCopied = false;
        paint();
      });
    }
    return h(
      '.ns-stack',
      { oncopy: () => uncopied.releaseSelected(text) },
      h('h3', t('acc_profile_sec_mfa_codesTitle')),
      h('p', t('acc_profile_sec_mfa_codesText')),
      h('code.ns-code.profile-secret', { dir: 'ltr' }, text),
      h(
        '.ns-row',
        button('primary', t('download'), () => saveCodes(text)),
        button('', t(isCopied ? 'copied' : 'copy'), copy),
        button('', t('acc_profile_sec_mfa_done'), () => forgetCodes(text)),
      ),
    );
  }

  async function saveCodes(text: string) {
    try {
      const { saved } = await ctx.saveFile(CODES_FILE, `Zevovozo recovery codes\n\n${text}\n`);
      if (saved) uncopied.release(text);
    } catch (failure) {
      ctx.toastFailure(failure);
    }
  }

  function forgetCodes(text: string) {
    uncopied.release(text);
    codes = undefined;
    enter();
  }

  function policy() {
    const box = h('input', {
      type: 'checkbox',
      checked: security.settings.require_mfa_collaborators,
      disabled: actions.isBusy(),
    });
    box.onchange = () => {
      if (box.checked && !security.mfa.enabled) {
        box.checked = false;
        return actions.say(t('acc_profile_sec_mfa_enableOwnFirst'), 'error');
      }
      const require_mfa_collaborators = box.checked;
      void actions.run(async () => {
        await saveSecuritySettings(ctx, { require_mfa_collaborators });
        await actions.reload();
      });
    };
    return h(
      'label.profile-policy',
      box,
      h(
        'span',
        h('strong', t('acc_profile_sec_mfa_requireCollaborators')),
        h('span.ns-faint', t('acc_profile_sec_mfa_requireCollaboratorsHint')),
      ),
    );
  }

  return {
    node,
    paint,
    /** Call this when the platform has refused the code. */
    dropCode: () => void (typed = ''),
  };
}

/** Draws the QR code. If that fails, the owner can type the key that stands below the code. */
function qrCode(address: string): Child {
  try {
    return qrSvg(address);
  } catch (failure) {
    console.warn('The QR code was not drawn', String(failure));
    return null;
  }
}
