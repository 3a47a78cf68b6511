// The sign-in view shows either the card with the ways to sign in, or the code to confirm in the browser.
import { newest } from '../../../../shared/late-answers.ts';
import { $ } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { show } from '../views.ts';

/** Shows the sign-in form. Focuses a text field, because typing on the list of languages would change the language. */
export function showSignIn() {
  show('view-connect');
  focusSignIn();
}

export function focusSignIn() {
  const email = $<HTMLInputElement>('login-email');
  (email.value ? $('login-password') : email).focus();
}

/** Shows the card with the ways to sign in. `status` says why an attempt has ended, or why the app couldn't open. */
export function showCard(status?: () => string) {
  const panel = $('connect-progress');
  panel.classList.toggle('hidden', !status);
  panel.classList.add('ended');
  localize($('connect-status'), status ?? (() => ''));
  $('auth-card').classList.remove('hidden');
  enableBrowserButtons(true);
}

export function showCode(code: string) {
  $('user-code').textContent = code;
  $('auth-card').classList.add('hidden');
  $('connect-progress').classList.remove('hidden', 'ended');
  localize($('connect-status'), () => t('connect_waiting'));
}

export function enableBrowserButtons(enabled: boolean) {
  for (const id of ['btn-connect', 'btn-signup']) $<HTMLButtonElement>(id).disabled = !enabled;
}

export function sayLoginError(sentence: () => string) {
  localize($('login-error'), sentence);
}

const begin = newest();

/** Prepares the card for a new attempt. The returned function tells whether this attempt is still the latest one. */
export function newAttempt() {
  showCard();
  sayLoginError(() => '');
  return begin();
}
