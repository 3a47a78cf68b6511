// The app's version, this computer as a device of the account, and the diagnostics for when something is wrong.
import { late } from '../../../shared/late.ts';
import { VIEW_REFRESH, destinations } from '../layout/index.ts';
import { startDeviceState } from './device-state.ts';

export {
  device,
  deviceLine,
  onDeviceChanged,
  reauthorizeDevice,
  refreshAppInfo,
  versionText,
} from './device-state.ts';

const diagnostics = late(() => import('./diagnostics.ts'));

export function startDevice({ unknownEvents }: { unknownEvents: readonly object[] }) {
  startDeviceState();
  VIEW_REFRESH.diagnostics = () => diagnostics.open((it) => it.openDiagnostics(unknownEvents));
  destinations.offer('btn-diagnostics', VIEW_REFRESH.diagnostics);
}
