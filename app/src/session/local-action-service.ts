/** The action service belongs to the session: it works for the signed-in owner, as that owner's device. */
import * as actions from '../local-actions/action-service.ts';
import type { OwnerFiles } from '../local-actions/claimed-action.ts';
import type { Reauthorized } from '../shared/records/action.ts';
import { announceDevice, registerDevice } from './device-registration.ts';
import { changeSession, type SessionService } from './session-services.ts';

export function localActionService(ownerFiles: OwnerFiles = {}): SessionService {
  return {
    start: () =>
      actions.startActionService({ register: registerDevice, announce: announceDevice }, ownerFiles),
    stop: actions.stopActionService,
  };
}

/** In line with signing in and out, so that the new device is never left to the next owner. */
export function reauthorizeDevice(): Promise<Reauthorized> {
  return changeSession(() => actions.reauthorizeDevice(registerDevice));
}
