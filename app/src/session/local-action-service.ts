/** Runs the service for agents' actions on this computer while an owner is signed in. */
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

/** Registers this computer again. Waits for a running sign-in or sign-out, or another owner could get the device. */
export function reauthorizeDevice(): Promise<Reauthorized> {
  return changeSession(() => actions.reauthorizeDevice(registerDevice));
}
