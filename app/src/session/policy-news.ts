/** Tells the platform and the main window when the owner's permission policy changes. */
import { deviceChanged, policyChanged, tellWindow } from '../foundation/event-hub.ts';
import { policyView, readPolicy } from '../permissions/policy-file.ts';

export function announcePolicyChanges() {
  policyChanged.listen(() => {
    deviceChanged.tell();
    if (!readPolicy().failure) tellWindow('permissions:changed', policyView());
  });
}
