// What agents did on this computer, and the ways back: one file at a time, or a whole folder.
import './local-activity.css';
import { qv2 } from '../../../shared/qv2.ts';
import { VIEW_REFRESH, destinations } from '../../ground/layout/index.ts';
import { followActivity, openLocalActivity, reopenLocalActivity } from './local-activity.ts';

export function startLocalActivity() {
  destinations.offer('btn-activity', () => openLocalActivity());
  VIEW_REFRESH.local_activity_title = reopenLocalActivity;
  qv2.onActionDone(followActivity);
  // restore points may have been switched on or off
  qv2.onPermissionsChanged(followActivity);
}
