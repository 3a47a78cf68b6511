// Signing in with a code that the owner confirms in the system's browser. The main process reports the outcome.
import { $ } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { enableBrowserButtons, newAttempt, sayLoginError, showCard, showCode } from './card.ts';
import { openMainView } from './main-view.ts';

const copiedFor = 1_800;

export function startBrowserCode() {
  $('btn-connect').onclick = () => startBrowserConnect(false);
  $('btn-signup').onclick = () => startBrowserConnect(true);
  $('btn-copy-code').onclick = copyCode;
  $('btn-connect-back').onclick = goBack;
  qv2.onConnectDone((outcome) => {
    if (outcome.ok) return void openMainView(outcome.user);
    showCard(() => t(outcome.reason === 'denied' ? 'connect_denied' : 'connect_expired'));
  });
}

async function startBrowserConnect(signup: boolean) {
  const isWanted = newAttempt();
  enableBrowserButtons(false);
  try {
    const { user_code } = await qv2.startConnect({ signup });
    if (!isWanted()) return;
    showCode(user_code);
    $('btn-copy-code').focus();
  } catch (failure) {
    if (!isWanted()) return;
    enableBrowserButtons(true);
    sayLoginError(() => friendlyError(failure));
  }
}

function goBack() {
  newAttempt();
  $('btn-connect').focus();
  qv2.cancelConnect().catch((failure) => console.error('The sign-in was not cancelled', failure));
}

async function copyCode() {
  const button = $('btn-copy-code');
  await qv2.copyText($('user-code').textContent.trim());
  localize(button, () => t('copied'));
  setTimeout(() => localize(button, () => t('copy')), copiedFor);
}
