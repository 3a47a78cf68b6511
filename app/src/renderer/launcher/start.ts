// The bar that the global shortcut opens. The bar's field already takes typing before this script has run.
import '../look/base.css';
import '../controls/controls.css';
import './launcher.css';
import { followAccount, onBusinessOpened } from '../shared/account.ts';
import { $ } from '../shared/element.ts';
import { startErrorReports } from '../shared/error-reports.ts';
import { isComposing } from '../shared/keys.ts';
import { qv2 } from '../shared/qv2.ts';
import { windowBorder } from '../shared/window-border.ts';
import { applyI18n, localize } from '../words/bound-texts.ts';
import { followLanguage } from '../words/language-choice.ts';
import { t } from '../words/lookup.ts';
import { forgetAgents, loadAgents, pickedAgent } from './agent-picker.ts';
import { bringBack, send, cancelClosing, typed } from './send.ts';
import { clearWhatWasSeen } from './status-line.ts';

startErrorReports();
followAccount();
onBusinessOpened(forgetAgents);

const field = $('launcher-text');
field.oninput = typed;
$('launcher-open').onclick = () => void qv2.launcherOpenMain(pickedAgent());
window.addEventListener('keydown', (event) => {
  const { key, target } = event;
  if (isComposing(event)) return;
  if (key === 'Escape') void qv2.launcherHide();
  if (key === 'Enter' && target === field) void send();
});
new ResizeObserver(() => void qv2.launcherResize($('launcher').offsetHeight + windowBorder())).observe(
  $('launcher'),
);

qv2.onLauncherFocus(begin);
begin();

await followLanguage();
applyI18n();
localize(field, () => t('launcher_placeholder'), 'placeholder');
localize(field, () => t('launcher_placeholder'), 'ariaLabel');
localize($('launcher-agent'), () => t('agent'), 'ariaLabel');

function begin() {
  cancelClosing();
  clearWhatWasSeen();
  bringBack();
  field.focus();
  // if the reading fails, pressing Enter reads the agents again and shows the reason
  loadAgents().catch((failure) => console.error('The agents were not read', failure));
}
