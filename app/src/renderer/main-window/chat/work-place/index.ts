// Where the open conversation works on this computer, what it changed there, and the commands that run.
import './work-place.css';
import { $ } from '../../../shared/element.ts';
import { late } from '../../../shared/late.ts';
import { sidePane } from '../../ground/layout/index.ts';
import { startCommandStrip } from './command-strip.ts';
import { startCommandsPane } from './commands-pane.ts';
import { startCommands } from './commands.ts';
import { startOfferingToStop } from './offer-to-stop.ts';
import { startPlaceChips } from './place-chips.ts';
import { startPlace } from './place.ts';
import { startSurroundings } from './surroundings.ts';
import { startViewedPage } from './viewed-page.ts';

export { offerToStop } from './offer-to-stop.ts';
export { openChanges } from './open-changes.ts';
export { openPlaceMenu } from './place-menu.ts';
export { refresh as refreshWorkPlace } from './place.ts';

export function startWorkPlace({ openRunningWork }: { openRunningWork(): unknown }) {
  const wholeWork = late(
    () => import('./whole-work-pane.ts'),
    (it) => it.startWholeWorkPane(openRunningWork),
  );
  startPlace();
  startCommands();
  startViewedPage();
  startPlaceChips();
  startCommandStrip();
  startCommandsPane();
  startOfferingToStop();
  startSurroundings();
  $('btn-work').onclick = () =>
    wholeWork.open((it) => (sidePane.shows('work') ? sidePane.hide() : it.openWork()));
  sidePane.onChange(() => ($('btn-work').ariaExpanded = String(sidePane.shows('work'))));
}
