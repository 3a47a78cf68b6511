// Opens what a system notice or an entry of the tray menu points to.
import type { PendingApproval } from '../../../../shared/records/waiting.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { switchesDone } from '../businesses/index.ts';
import { clearOverlays, destinations } from '../layout/index.ts';
import { whenSignedIn } from '../sign-in/index.ts';
import { onViewShown, shownView } from '../views.ts';
import { state } from '../window-state.ts';
import { updateState } from './update-line.ts';

type Asker = { agent_id: string; conversation_id: string };

export interface Places {
  selectAgent(agentId: string): Promise<void>;
  goToConversation(agentId: string, conversationId: string): Promise<void>;
  goTo(way: {
    businessId: string;
    agentId: string;
    agentName: string;
    conversationId: string;
    approval?: PendingApproval;
  }): Promise<void>;
  revealApproval(approval: PendingApproval): Promise<void>;
  revealLocalCard(asker: Asker): Promise<void>;
  openUpdates(): unknown;
}

/** True once the first agent is open. Nothing else is opened before, since the opening of this agent would close it. */
let isReady = false;
/** What to open once that is possible. Of several clicks on notices, the last one counts. */
let pendingOpen: (() => unknown) | undefined;

/** Call this after `startAgents`, so that the list of agents is read before anything is opened. */
export function startOpeningFromOutside(places: Places) {
  qv2.onOpenAgent((agentId) => open(() => agentId && places.selectAgent(agentId)));
  qv2.onOpenConversation(({ agentId, conversationId }) =>
    open(() => places.goToConversation(agentId, conversationId)),
  );
  qv2.onOpenInBusiness((way) => open(() => places.goTo(way)));
  qv2.onOpenApproval((approval) => open(() => places.revealApproval(approval)));
  qv2.onApprovalReveal((asker) => open(() => places.revealLocalCard(asker)));
  qv2.onOpenWaiting(() => open(() => destinations.go('btn-waiting')));
  qv2.onOpenPermissions(() => open(() => destinations.go('btn-permissions')));
  qv2.onOpenDiagnostics(() => open(() => destinations.go('btn-diagnostics')));
  qv2.onOpenUpdates(() => open(places.openUpdates));

  onViewShown(() => {
    isReady = false;
    if (isSignedOut()) pendingOpen = undefined;
  });
  whenSignedIn(
    () => {
      isReady = shownView() === 'view-main';
      void openPending();
    },
    { afterMainView: true },
  );
}

/** True after a sign-out, which drops what the owner wanted to open. False if the owner only has to sign in again. */
const isSignedOut = () => shownView() === 'view-connect' && !state.user;

function open(go: () => unknown) {
  if (isSignedOut() || updateState()?.required) return; // nothing may be opened before a sign-in or a required update
  pendingOpen = go;
  void openPending();
}

async function openPending() {
  await switchesDone();
  if (!isReady || !pendingOpen) return;
  const go = pendingOpen;
  pendingOpen = undefined;
  await clearOverlays();
  await go();
}
