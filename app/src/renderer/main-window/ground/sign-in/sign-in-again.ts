import { $ } from '../../../shared/element.ts';
import { state } from '../window-state.ts';
import { newAttempt, showSignIn } from './card.ts';

/** Back to the sign-in card without signing out: the main view stays as it is behind it, and so does this device. */
export function signInAgain() {
  newAttempt();
  const email = $<HTMLInputElement>('login-email');
  email.value ||= state.user?.email ?? '';
  showSignIn();
}
