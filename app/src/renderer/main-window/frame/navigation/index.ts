// The ways to everywhere else: side links, the "···" menu, the palette, the shortcuts and the composer's tools. They
// only lead somewhere or prepare the composer; none sends a message.
import './navigation.css';
import './sidebar-head.css';
import { destinations } from '../../ground/layout/index.ts';
import { startCommandPalette } from './command-palette.ts';
import { startComposerTools } from './composer-tools.ts';
import { startDestinationsMenu } from './destinations-menu.ts';
import { openShortcuts } from './shortcut-sheet.ts';
import { startShortcuts } from './shortcuts.ts';
import { startSideLinks } from './side-links.ts';

export { prepareCapability } from './composer-tools.ts';
export { runChoice } from './run-choice.ts';
export { textSizeControl } from './text-size.ts';
export { showWaitingCount } from './waiting-count.ts';

export function startNavigation() {
  startSideLinks();
  startDestinationsMenu();
  startCommandPalette();
  startComposerTools();
  startShortcuts();
  destinations.offer('btn-shortcuts', openShortcuts);
}
