// What this build and this computer are, and what the owner can do when something is wrong with them.
import { startDeviceState } from './device-state.ts';

export {
  device,
  deviceLine,
  onDeviceChanged,
  reauthorizeDevice,
  refreshAppInfo,
  versionText,
} from './device-state.ts';

export function startDevice() {
  startDeviceState();
}
