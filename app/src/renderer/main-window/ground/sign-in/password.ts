import { whileBusy } from '../../../controls/busy-button.ts';
import type { PasswordOutcome } from '../../../../shared/records/basics.ts';
import { $ } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, tf } from '../../../words/lookup.ts';
import { newAttempt, sayLoginError } from './card.ts';
import { openMainView } from './main-view.ts';

export function startPassword() {
  $('auth-card').onsubmit = (event) => {
    event.preventDefault();
    void passwordLogin();
  };
}

const passwordLogin = () => whileBusy($('btn-login-password'), signInByPassword);

async function signInByPassword() {
  const emailField = $<HTMLInputElement>('login-email');
  const passwordField = $<HTMLInputElement>('login-password');
  const button = $<HTMLButtonElement>('btn-login-password');
  const email = emailField.value.trim();
  const password = passwordField.value;
  if (!email || !password) {
    sayLoginError(() => t('login_missing'));
    (email ? passwordField : emailField).focus();
    return;
  }

  const isWanted = newAttempt();
  localize(button, () => t('signing_in'));
  try {
    const outcome = await qv2.loginPassword(email, password);
    if (outcome.ok) {
      passwordField.value = '';
      void openMainView(outcome.user);
    } else if (isWanted()) {
      sayLoginError(() => loginFailure(outcome));
    }
  } catch (failure) {
    if (isWanted()) sayLoginError(() => friendlyError(failure));
  } finally {
    localize(button, () => t('login_btn'));
  }
}

function loginFailure({ reason, status, error }: Exclude<PasswordOutcome, { ok: true }>): string {
  switch (reason) {
    case 'wrong_credentials':
      return t('login_wrong');
    case 'email_not_verified':
      return t('login_not_verified');
    case 'two_step':
      return tf('login_two_step', { button: t('connect_browser_btn') });
    case 'too_many_attempts':
      return t('login_too_many');
    default:
      return friendlyError({ message: error, status });
  }
}
