// What this computer allows its agents.
import './permissions.css';
import { qv2 } from '../../../shared/qv2.ts';
import { VIEW_REFRESH, destinations } from '../../ground/layout/index.ts';
import { followCapabilities, openPermissions } from './permissions-panel.ts';

export { capabilityNames, capabilitySwitches } from './capabilities.ts';

export function startPermissions() {
  destinations.offer('btn-permissions', openPermissions);
  VIEW_REFRESH.permissions_title = openPermissions;
  // also told for a switch in the settings, which leaves the policy itself as it is
  qv2.onPermissionsChanged(followCapabilities);
}
