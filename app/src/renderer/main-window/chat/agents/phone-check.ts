// The owner confirms a phone number with a code sent to it. The platform checks both and limits the attempts.
import { showDialog } from '../../../controls/dialogs.ts';
import { el } from '../../../shared/element.ts';
import { onEnter } from '../../../shared/keys.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { nameField } from '../../../shared/localized-nodes.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { formDialog } from './form-dialog.ts';
import { typedCode } from '../../../shared/typed-code.ts';

/** The number typed last, kept after cancelling, so that the owner needn't type it again. */
let typedPhone = '';

/** Opens the dialog. Resolves when the dialog has closed; true if a number was confirmed. */
export async function openVerifyModal(): Promise<boolean> {
  const own = qv2OfOpenBusiness();
  const { dialog, fields, say, action } = formDialog(
    { title: () => t('verify_phone_title'), body: () => t('verify_phone_hint') },
    'phone-check',
  );
  const phone = numberField('verify-phone', 'phone_number', { type: 'tel', value: typedPhone });
  const code = numberField('verify-code', 'code_placeholder', { inputMode: 'numeric' });
  const codeStep = step(
    code,
    action('primary', () => t('verify'), checkCode),
  );
  codeStep.hidden = true;
  fields.append(
    step(
      phone,
      action('', () => t('send_code'), sendCode),
    ),
    codeStep,
  );

  async function sendCode() {
    if (!phone.value.trim()) return phone.focus();
    await own.waVerifyStart(phone.value.trim());
    say(() => t('code_sent'), 'muted');
    codeStep.hidden = false;
    code.focus();
  }

  async function checkCode() {
    const missing = [phone, code].find(({ value }) => !value.trim());
    if (missing) return missing.focus();
    await own.waVerifyCheck(phone.value.trim(), typedCode(code.value));
    dialog.close('proved');
  }

  await showDialog(dialog);
  typedPhone = phone.value;
  return dialog.returnValue === 'proved';
}

function numberField(id: string, name: WordKey, traits: Partial<HTMLInputElement>) {
  const field: HTMLInputElement = Object.assign(el('input'), { id, dir: 'ltr', autocomplete: 'off' }, traits);
  field.dataset.passing = '';
  return nameField(field, () => t(name));
}

function step(field: HTMLInputElement, control: HTMLElement) {
  const row = el('div', 'phone-step');
  row.append(field, control);
  field.onkeydown = onEnter(() => control.click());
  return row;
}
