// All ways to other places: sidebar links, the "···" menu, the command palette, the shortcuts and the composer's tools.
// Each of them only opens something or prepares the composer; none sends a message.
import './navigation.css';
import './sidebar-head.css';
import { commandOf } from '../../../commands.ts';
import { $ } from '../../../shared/element.ts';
import { withKeysHere } from '../../../shared/keys.ts';
import { late, loadAtIdle } from '../../../shared/late.ts';
import { localize } from '../../../words/bound-texts.ts';
import { joined } from '../../../words/figures.ts';
import { t } from '../../../words/lookup.ts';
import { destinations } from '../../ground/layout/index.ts';
import { startComposerTools } from './composer-tools.ts';
import { startDestinationsMenu } from './destinations-menu.ts';
import { startQuit } from './quit.ts';
import { startNextPart } from './next-part.ts';
import { openShortcuts } from './shortcut-sheet.ts';
import { startShortcuts } from './shortcuts.ts';
import { startSideLinks } from './side-links.ts';

export { markCommandButtons } from './command-buttons.ts';
export { runChoice } from './run-choice.ts';
export { showLinkCount } from './side-links.ts';
export { textSizeControl } from './text-size.ts';
export { showWaitingCount } from './waiting-count.ts';

const palette = late(() => import('./command-palette.ts'));

export function startNavigation() {
  startSideLinks();
  startDestinationsMenu();
  startCommandPalette();
  startComposerTools();
  startShortcuts();
  startNextPart();
  startQuit();
  destinations.offer('btn-shortcuts', openShortcuts);
}

function startCommandPalette() {
  destinations.offer('btn-commands', () => palette.open((it) => it.openCommandPalette()));
  localize($('btn-commands'), () => t('commands_title'), 'ariaLabel');
  const keys = commandOf('btn-commands').keys?.replace('MOD', 'Ctrl') ?? '';
  localize($('btn-commands'), () => withKeysHere(joined(t('commands_title'), keys)), 'tip');
  loadAtIdle(palette);
}
