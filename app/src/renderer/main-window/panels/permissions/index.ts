// The permissions: what agents may do on this computer.
import { late, loadAtIdle } from '../../../shared/late.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { VIEW_REFRESH, destinations } from '../../ground/layout/index.ts';

export { capabilitySwitches } from './capabilities.ts';

const panel = late(() => import('./permissions-panel.ts'));

export function startPermissions() {
  const openPermissions = () => panel.open((it) => it.openPermissions());
  destinations.offer('btn-permissions', openPermissions);
  VIEW_REFRESH.permissions_title = openPermissions;
  // this event also comes when a switch is changed in the settings, so an open panel reads its switches again
  qv2.onPermissionsChanged(() => void panel.useIfRequested((it) => it.followCapabilities()));
  loadAtIdle(panel);
}
