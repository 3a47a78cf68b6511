// What agents have done on this computer, and how to undo it: for a single file or a whole folder.
import { late, loadAtIdle } from '../../../shared/late.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { VIEW_REFRESH, destinations } from '../../ground/layout/index.ts';

const panel = late(() => import('./on-this-computer.ts'));

export function startLocalActivity() {
  destinations.offer('btn-activity', () => panel.open((it) => it.openLocalActivity()));
  VIEW_REFRESH.local_activity_title = () => panel.open((it) => it.reopenLocalActivity());
  const followActivity = () => void panel.useIfRequested((it) => it.followActivity());
  qv2.onActionDone(followActivity);
  // updates the panel, as restore points may have been switched on or off
  qv2.onPermissionsChanged(followActivity);
  loadAtIdle(panel);
}
