// The bar that the global shortcut brings up.
import '../look/base.css';
import './launcher.css';
import { startErrorReports } from '../shared/error-reports.ts';
import { qv2 } from '../shared/qv2.ts';

startErrorReports();
window.addEventListener('keydown', (event) => {
  if (event.key === 'Escape') void qv2.launcherHide();
});
