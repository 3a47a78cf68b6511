import type { Account } from '../../../../shared/records/basics.ts';
import { noteAccount } from '../../../shared/account.ts';
import { $ } from '../../../shared/element.ts';
import { show } from '../views.ts';
import { state } from '../window-state.ts';

type Step = () => unknown;

const stepsAfterView: Step[] = [];
const stepsBeforeView: Step[] = [];

/**
 * Calls `run` after each sign-in, just before the main view is shown. With `afterMainView`, calls it once the main view
 * is shown and everything registered earlier with `afterMainView` is done.
 */
export function whenSignedIn(run: Step, { afterMainView }: { afterMainView: boolean }) {
  (afterMainView ? stepsAfterView : stepsBeforeView).push(run);
}

/** Fills and shows the main view. After a change of account the page reloads instead and calls this again. */
export async function openMainView(user: Account) {
  if (!noteAccount(user.id ?? '')) return;
  state.user = user;
  paintAccount(user);
  for (const run of stepsBeforeView) void run();
  show('view-main');
  for (const run of stepsAfterView) await run();
}

export function renameOwner(name: string) {
  if (state.user) paintAccount(Object.assign(state.user, { name, full_name: name }));
}

function paintAccount({ email = '', full_name, name }: Account) {
  const shownName = full_name || name || email.split('@')[0] || '';
  const [initial = '·'] = shownName.trim();
  $('user-email').textContent = email;
  $('user-name').textContent = shownName;
  $('user-avatar').textContent = initial.toUpperCase();
}
