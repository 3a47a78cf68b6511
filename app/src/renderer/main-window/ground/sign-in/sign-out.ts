import { confirmDialog } from '../../../controls/dialogs.ts';
import { clearAndReload } from '../../../shared/account.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { mayEndAccount } from '../../../shared/unsaved-work.ts';
import { t } from '../../../words/lookup.ts';

const lastSteps: (() => Promise<void>)[] = [];

/** Registers `save`, which runs before a sign-out. The sign-out waits until it has ended. */
export function beforeSignOut(save: () => Promise<void>) {
  lastSteps.push(save);
}

export function startSignOut() {
  qv2.onSessionEnded(() => void clearAndReload());
}

/** Signs out, if the owner agrees. Then the main process reports that the session has ended, and the page reloads. */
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
