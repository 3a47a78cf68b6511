import { confirmDialog } from '../../../controls/dialogs.ts';
import { clearAndReload } from '../../../shared/account.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { mayEndAccount } from '../../../shared/unsaved-work.ts';
import { t } from '../../../words/lookup.ts';

const lastSteps: (() => Promise<void>)[] = [];

/** `save` is waited for while the session still stands. */
export function beforeSignOut(save: () => Promise<void>) {
  lastSteps.push(save);
}

export function startSignOut() {
  qv2.onSessionEnded(() => void clearAndReload());
}

/** Once signed out, the main process says that the session ended, and the page starts anew. */
export async function signOut() {
  if (!(await mayEndAccount()) || !(await confirmDisconnect())) return;
  await Promise.allSettled(lastSteps.map((save) => save()));
  await qv2.disconnect();
}

function confirmDisconnect(): Promise<boolean> {
  return confirmDialog({
    title: () => t('disconnect_confirm_title'),
    body: () => t('disconnect_confirm_body'),
    confirm: () => t('disconnect'),
    danger: true,
  });
}
