import { endAccount } from '../../shared/account.ts';
import { $ } from '../../shared/element.ts';
import { qv2 } from '../../shared/qv2.ts';
import { localize } from '../../words/bound-texts.ts';
import { confirmDialog } from '../../words/dialogs.ts';
import { friendlyError } from '../../words/failure-sentences.ts';
import { t } from '../../words/lookup.ts';

const lastSteps: (() => Promise<void>)[] = [];

/** `save` is waited for while the session still stands. */
export function beforeSignOut(save: () => Promise<void>) {
  lastSteps.push(save);
}

export function startSignOut() {
  $('btn-disconnect').onclick = signOut;
  qv2.onSessionEnded(() => void endAccount());
}

/** Once signed out, the main process says that the session ended, and the page starts anew. */
async function signOut() {
  if (!(await confirmDisconnect())) return;
  const button = $<HTMLButtonElement>('btn-disconnect');
  const error = $('disconnect-error');
  button.disabled = true;
  error.textContent = '';
  try {
    await Promise.allSettled(lastSteps.map((save) => save()));
    await qv2.disconnect();
  } catch (failure) {
    localize(error, () => friendlyError(failure));
  } finally {
    button.disabled = false;
  }
}

function confirmDisconnect(): Promise<boolean> {
  return confirmDialog({
    title: () => t('disconnect_confirm_title'),
    body: () => t('disconnect_confirm_body'),
    confirm: () => t('disconnect'),
    danger: true,
  });
}
