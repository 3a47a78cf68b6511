import { showDialog } from '../../../controls/dialogs.ts';
import { $, el } from '../../../shared/element.ts';
import { leaveNotice } from '../layout/index.ts';
import { onViewShown } from '../views.ts';
import { state } from '../window-state.ts';
import { focusSignIn, newAttempt } from './card.ts';

let over: HTMLDialogElement | undefined;

/** Shows the sign-in card over everything, without signing out: unfinished work stays. Escape closes it. */
export function signInAgain() {
  if (over) return focusSignIn();
  newAttempt();
  const email = $<HTMLInputElement>('login-email');
  email.value ||= state.user?.email ?? '';
  const view = $('view-connect');
  const place = view.nextSibling!;
  over = el('dialog', 'sign-in-over');
  over.setAttribute('aria-labelledby', 'connect-title');
  over.append(view);
  view.classList.remove('hidden');
  const home = () => {
    if (!over) return;
    over = undefined;
    view.classList.add('hidden');
    place.before(view);
  };
  over.addEventListener('beforetoggle', (event) => (event as ToggleEvent).newState === 'closed' && home());
  void showDialog(over).then(leaveNotice);
  focusSignIn();
}

/** Closes the card once the owner has signed in or out. */
export const startSignInAgain = () => onViewShown(() => over?.close());
