/** Who hears that the owner's policy changed: the platform, so that agents know where they stand, and the window. */
import { deviceChanged, policyChanged, tellWindow } from '../foundation/event-hub.ts';
import { policyView, readPolicy } from '../permissions/policy-file.ts';

export function announcePolicyChanges() {
  policyChanged.listen(() => {
    deviceChanged.tell();
    if (!readPolicy().failure) tellWindow('permissions:changed', policyView());
  });
}
