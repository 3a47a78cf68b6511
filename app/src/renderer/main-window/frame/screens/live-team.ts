// The live team as a screen: a page of its own ("the canvas") that the main process places over the pane.
import type { PageRect } from '../../../../shared/page-rect.ts';
import type { Screen } from '../../../screens/registry.ts';
import { appInfo } from '../../../shared/app-info.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { agentById, renderSidebar } from '../../chat/agents/index.ts';
import { catchUpWith } from '../../chat/conversations/index.ts';
import { isOverlayOpen, placedPage } from '../../ground/layout/index.ts';
import { onPlace, stillHere } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { state } from '../../ground/window-state.ts';
import { embedFailed, screens } from './screen-pane.ts';

/** True after the owner has opened the live team, so that its page gets the keyboard focus when it is shown. */
let takesKeys = false;

const show = (rect?: PageRect) =>
  qv2OfOpenBusiness()
    .embedShow('team', rect)
    .catch((failure: unknown) => embedFailed('team', failure));

const page = placedPage({
  show(rect) {
    const shown = show(rect);
    if (takesKeys) void qv2.focusPage('team');
    takesKeys = false;
    return shown;
  },
  move: (rect) => qv2.embedPlace(rect),
  hide: () => qv2.embedHide(),
});

const canvas: Screen = {
  mount(root) {
    // while a dialog is open, only a change of language rebuilds the screen, and the focus stays in the dialog
    takesKeys = !isOverlayOpen();
    page.keepOn(root);
    return { destroy: page.release };
  },
};

/**
 * Hides the live team's page until the returned function is called. Call this during a drag, because the page would
 * take the pointer events.
 */
export const stepCanvasAside = page.stepAside;

export function startLiveTeam() {
  whenSignedIn(async () => (await appInfo()).has_team_canvas && screens.offer('team', async () => canvas), {
    afterMainView: false,
  });
  qv2.onEmbedReplace(page.sendAgain);
  onPlace('business', () => page.isShown() && void show());
  qv2.onTeamOpenAgent((agentId, conversationId) => void openFromCanvas(agentId, conversationId));
}

async function openFromCanvas(agentId: string, conversationId: string) {
  void qv2.focusPage('window'); // otherwise the live team's page would keep the focus and take keys as commands
  const here = stillHere('conversation');
  if (!agentById(agentId)) await addToList(agentId);
  if (here()) await catchUpWith(agentId, conversationId);
}

/** Adds to the sidebar an agent that only the live team has shown. An agent that can't be read opens without a name. */
async function addToList(agentId: string) {
  const { roster } = state;
  const answer = await qv2OfOpenBusiness()
    .agentGet(agentId)
    .catch(() => undefined);
  const agent = answer && 'agent' in answer ? answer.agent : answer;
  if (!agent?.id || agentById(agent.id)) return;
  roster.agents.push({ agent });
  renderSidebar();
}
