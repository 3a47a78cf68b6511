// Verifies the owner's phone number with a code, and offers two ways out if the number belongs to another account.
import './whatsapp.css';
import { fill, h } from '../../shared/h.ts';
import { onEnter } from '../../shared/keys.ts';
import { makeSheet } from '../chrome/sheet.ts';
import { api, failureWords } from '../page/platform-access.ts';
import { SUPPORT_MAILBOX } from '../page/settings.ts';
import { t } from '../words/words.ts';
import { phoneProven } from './phone-proven.ts';
import { digits, isSamePhone, type LinkAnswer } from './link-answer.ts';
import { typedCode } from '../../shared/typed-code.ts';

interface Verification {
  done(): void;
  /** The text above the field for the number. By default, it explains why a code is sent to the owner. */
  note?: string;
  /** A number that isn't accepted, because it belongs to another account. */
  taken?: string;
  /** The number to verify, if the owner can't choose it. */
  fixed?: string;
}

const sheet = makeSheet('whatsapp', 'whatsapp');

export function waVerify({ done, note = t('waOnce'), taken = '', fixed = '' }: Verification) {
  const named = (words: string) => ({ placeholder: words, 'aria-label': words, dir: 'ltr' });
  const phone = h('input', { type: 'tel', autocomplete: 'tel', ...named(t('waNumber')) });
  const code = h('input', {
    inputMode: 'numeric',
    autocomplete: 'one-time-code',
    hidden: true,
    ...named(t('waCode')),
  });
  if (fixed) Object.assign(phone, { value: `+${digits(fixed)}`, readOnly: true });
  const problem = h('p.problem', { role: 'alert', hidden: true });
  const act = h('button.primary', { type: 'button', onclick: next }, t('waSendCode'));
  const say = (words: string) => {
    problem.textContent = words;
    problem.hidden = !words;
  };

  async function next() {
    const isProving = !code.hidden;
    const body = { phone: phone.value.trim(), ...(isProving && { code: typedCode(code.value) }) };
    say('');
    if (act.disabled || Object.values(body).includes('')) return;
    if (!isProving && taken && isSamePhone(body.phone, taken)) return say(t('waSame'));
    act.disabled = true;
    try {
      const path = `/api/agents/whatsapp/verify/${isProving ? 'check' : 'start'}`;
      await api(path, { method: 'POST', body, timeout: 30_000 });
    } catch (failure) {
      act.disabled = false;
      return say(failureWords(failure, t('network')));
    }
    if (isProving) {
      if (phone.isConnected) sheet.close(); // the owner may have opened another dialog here meanwhile
      phoneProven.tell();
      return done();
    }
    act.disabled = false;
    phone.disabled = true;
    code.hidden = false;
    act.textContent = t('waConfirm');
    code.focus();
  }

  for (const field of [phone, code]) field.onkeydown = onEnter(next);
  show('dialog', t('waTitle'), [h('p', note), phone, code, problem], act);
  phone.focus();
}

function show(role: 'dialog' | 'alertdialog', title: string, body: HTMLElement[], ...acts: HTMLElement[]) {
  sheet.el.role = role;
  sheet.el.ariaLabel = title;
  fill(sheet.el, sheet.head(h('h2', title)), h('.sheet-body', body), h('footer.sheet-foot', acts));
  sheet.open();
}

/**
 * Says that agents of another account already write to the owner's number from each of the platform's WhatsApp numbers
 * ("lines"). `again` tries to connect the agent once more; `again(true)` takes a line from the other account.
 */
export function waOtherAccount(
  { phone, canMove, moveNeedsCode }: Extract<LinkAnswer, { kind: 'other-account' }>,
  again: (move?: boolean) => void,
) {
  const number = `\u2066+${digits(phone)}\u2069`;
  const another = h(
    `button.${canMove ? 'plain' : 'primary'}` as 'button',
    {
      type: 'button',
      onclick: () => waVerify({ done: () => again(), note: t('waAnotherNote'), taken: phone }),
    },
    t('waAnother'),
  );
  const moveHere = () => {
    if (moveNeedsCode) return waVerify({ done: () => again(true), note: t('waMoveNote'), fixed: phone });
    sheet.close();
    again(true);
  };
  const move = h('button.primary', { type: 'button', onclick: moveHere }, t('waMove'));
  const body = [h('p', t('waOtherBody', { number, support: SUPPORT_MAILBOX }))];
  if (canMove) body.push(h('p', t('waMoveBody')));
  show('alertdialog', t('waOther'), body, another, ...(canMove ? [move] : []));
  (canMove ? move : another).focus();
}
