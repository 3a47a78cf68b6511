// Where the open conversation works on this computer, what it changed there, and the commands that run.
import './changed-files.css';
import './work-place.css';
import { startChangedFilesPane } from './changed-files-pane.ts';
import { startCommandStrip } from './command-strip.ts';
import { startCommandsPane } from './commands-pane.ts';
import { startCommands } from './commands.ts';
import { startPlaceChips } from './place-chips.ts';
import { startPlace } from './place.ts';
import { startViewedPage } from './viewed-page.ts';
import { startWholeWorkPane } from './whole-work-pane.ts';

export { openChanges } from './changed-files-pane.ts';
export { openPlaceMenu } from './place-menu.ts';

export function startWorkPlace() {
  startPlace();
  startCommands();
  startViewedPage();
  startPlaceChips();
  startCommandStrip();
  startChangedFilesPane();
  startCommandsPane();
  startWholeWorkPane();
}
