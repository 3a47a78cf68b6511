// Notices above the conversation about what waits for the owner. Each notice shows for as long as the wait lasts.
import { cut } from '../../../../shared/cut.ts';
import type { ControlSession } from '../../../../shared/records/action.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { readOutdated } from '../../../shared/outdated.ts';
import { tellSignedIn } from '../../../shared/signed-out.ts';
import { joined } from '../../../words/figures.ts';
import { t, tf } from '../../../words/lookup.ts';
import { hideNotice, showNotice } from '../layout/index.ts';
import { signInAgain, whenSignedIn } from '../sign-in/index.ts';
import { localWaiting, localWaitingTitle, onLocalWaiting } from './local-waiting.ts';

const longestGoals = 200;
/**
 * The notice about a new card appears only after this time. A card is counted a moment before it is drawn and scrolled
 * to, so an earlier notice would appear and disappear at once.
 */
const cardComesMs = 300;

let isExpired = false;
let isCardInSight = false;
let barComes: ReturnType<typeof setTimeout> | undefined;

export function startWaitingNotices() {
  qv2.onSessionExpired(showSessionNotice);
  qv2.onSessionRestored(endSessionNotice);
  whenSignedIn(endSessionNotice, { afterMainView: false });
  onLocalWaiting(followCards);
  qv2.onControlState(({ sessions }) => paintControlNotice(sessions));
  // an agent may have taken control before the window was loaded, so the state is also read once
  qv2
    .controlState()
    .then(paintControlNotice, (failure) => console.error('Control sessions were not read', failure));
}

function endSessionNotice() {
  hideNotice('session');
  tellSignedIn();
  if (isExpired) readOutdated();
  isExpired = false;
}

/**
 * Asks the owner to sign in again. Doesn't offer to sign out, which would revoke this computer and drop the results of
 * agents' actions that the app hasn't sent to the platform yet.
 */
function showSessionNotice() {
  isExpired = true;
  showNotice('session', {
    everywhere: true,
    overDialogs: true,
    title: () => t('session_expired_title'),
    body: () => t('session_expired_body'),
    tone: 'bad',
    actionLabel: () => t('sign_in_again'),
    action: signInAgain,
  });
}

/** Call this when the first approval card comes into sight or leaves it. While it is in sight, its notice is hidden. */
export function noteCardInSight(inSight: boolean) {
  isCardInSight = inSight;
  followCards();
}

function followCards() {
  clearTimeout(barComes);
  if (!localWaiting().count || isCardInSight) hideNotice('approval');
  else barComes = setTimeout(showApprovalNotice, cardComesMs);
}

function showApprovalNotice() {
  const { count } = localWaiting();
  showNotice('approval', {
    everywhere: true,
    title: localWaitingTitle,
    body: count > 1 ? () => tf('approval_waiting_more', { n: count - 1 }) : '',
    actionLabel: () => t('show'),
    action: () => qv2.approvalFocus(),
  });
}

function paintControlNotice(sessions: ControlSession[]) {
  if (!sessions.length) return hideNotice('control');
  const goals = sessions.map(({ agent_name, goal }) => [agent_name, goal].filter(Boolean).join(': '));
  showNotice('control', {
    everywhere: true,
    title: () =>
      tf('control_active', { mode: sessions.map(({ mode }) => t(`control_mode_${mode}`)).join(', ') }),
    body: cut(joined(...goals), longestGoals),
    actionLabel: () => t('stop'),
    action: () => qv2.controlStop(),
  });
}
