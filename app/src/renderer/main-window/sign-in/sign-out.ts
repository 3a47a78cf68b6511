import { endAccount } from '../../shared/account.ts';
import { $, el } from '../../shared/element.ts';
import { qv2 } from '../../shared/qv2.ts';
import { localize } from '../../words/bound-texts.ts';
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
  const dialog = el('dialog', 'command-dialog confirm-dialog');
  const title = el('h2', '', () => t('disconnect_confirm_title'));
  title.id = 'disconnect-title';
  dialog.setAttribute('aria-labelledby', title.id);
  const signOut = el('button', 'danger', () => t('disconnect'));
  const cancel = el('button', '', () => t('cancel'));
  const actions = el('div', 'modal-actions');
  actions.append(signOut, cancel);
  dialog.append(
    title,
    el('p', 'muted', () => t('disconnect_confirm_body')),
    actions,
  );
  document.body.append(dialog);

  return new Promise((resolve) => {
    let confirmed = false;
    signOut.type = cancel.type = 'button';
    signOut.onclick = () => {
      confirmed = true;
      dialog.close();
    };
    cancel.onclick = () => dialog.close();
    dialog.onclose = () => {
      dialog.remove();
      resolve(confirmed);
    };
    dialog.showModal();
    cancel.focus();
  });
}
