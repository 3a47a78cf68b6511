// The page of the app's own dialog for choosing folders and files.
import '../look/base.css';
import '../controls/controls.css';
import './chooser.css';
import { startIcons } from '../look/icons.ts';
import { startTooltip } from '../controls/tooltip.ts';
import { startClickGuard } from '../shared/presses.ts';
import { applyI18n } from '../words/bound-texts.ts';
import { followLanguage } from '../words/language-choice.ts';
import { startChooser } from './chooser.ts';

await followLanguage(applyI18n);
applyI18n();
startClickGuard();
startIcons();
startTooltip();
await startChooser();
