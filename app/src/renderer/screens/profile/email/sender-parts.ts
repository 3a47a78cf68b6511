// Notes, fields and buttons that the two setups of an app's email sender share.
import { busyButton } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { h, openAddress, type Child } from '../../host/index.ts';
import { field } from '../../kits/account/index.ts';
import { t } from '../words.ts';
import type { SenderField } from './sender-rules.ts';
import type { Sender } from './sender.ts';

/** Buttons that are enabled only while the input is valid. `apply` checks them at each keystroke. */
export function enabledRules(isBusy: () => boolean) {
  const rules: (() => void)[] = [];
  return {
    apply: () => rules.forEach((rule) => rule()),
    clear: () => void (rules.length = 0),
    button(look: string, text: string, isReady: () => boolean, work: () => unknown): HTMLButtonElement {
      const made = busyButton(look, text, work);
      rules.push(() => void (made.disabled = isBusy() || !isReady()));
      return made;
    },
  };
}
export type Rules = ReturnType<typeof enabledRules>;

interface FieldLook {
  label: string;
  type?: string;
  isLtr?: boolean;
  placeholder?: string;
  clean?: (typed: string) => string;
}

export function senderField(sender: Sender, rules: Rules, name: SenderField, look: FieldLook) {
  const { label, type = 'text', isLtr = type === 'email', placeholder, clean = (typed) => typed } = look;
  const input = h('input', {
    type,
    placeholder,
    dir: isLtr ? 'ltr' : 'auto',
    value: sender.state.profile[name],
    oninput() {
      sender.type(name, clean(input.value));
      rules.apply();
    },
  });
  return field(label, input);
}

export const EXAMPLE_GMAIL = 'your.business@gmail.com';

export const note = (look: '' | 'good' | 'bad' | 'warn', ...content: Child[]) =>
  h('.profile-note', { class: look, role: look === 'bad' ? 'alert' : undefined }, content);

export const routingNote = () =>
  note('', h('strong', t('emailSender.routingTitle')), h('p', t('emailSender.routingBody')));

export const revokedNote = (sender: Sender) =>
  sender.gmail().needs_reconnect &&
  note(
    'bad',
    h('strong', t('emailSender.reconnectRequiredTitle')),
    h('p', t('emailSender.reconnectRequiredBody')),
  );

export const warning = (text: string) =>
  note('warn', h('p.ns-row', iconEl('warning', 15), h('span.ns-grow', text)));

export const literalText = (text: string) => h('bdi.literal', { dir: 'ltr' }, text);

/** Links to the terms and the privacy policy, beside a consent. */
export const termsLinks = (): Child => {
  const link = (text: string, path: string) =>
    h('button.profile-link', { type: 'button', onclick: () => openAddress(path) }, text);
  return [' ', link(t('emailSender.terms'), '/terms'), ' · ', link(t('emailSender.privacy'), '/privacy')];
};
