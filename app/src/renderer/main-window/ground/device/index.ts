// What this build and this computer are, and what the owner can do when something is wrong with them.
import './diagnostics.css';
import { VIEW_REFRESH, destinations } from '../layout/index.ts';
import { startDeviceState } from './device-state.ts';
import { openDiagnostics } from './diagnostics.ts';

export {
  device,
  deviceLine,
  onDeviceChanged,
  reauthorizeDevice,
  refreshAppInfo,
  versionText,
} from './device-state.ts';

export function startDevice({ unknownEvents }: { unknownEvents: readonly object[] }) {
  startDeviceState();
  VIEW_REFRESH.diagnostics = () => openDiagnostics(unknownEvents);
  destinations.offer('btn-diagnostics', VIEW_REFRESH.diagnostics);
}
