// The team canvas as a screen: a page of its own, kept on the pane's rectangle.
import type { PageRect } from '../../../../shared/page-rect.ts';
import type { Screen } from '../../../screens/registry.ts';
import { appInfo } from '../../../shared/app-info.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { agentById, renderSidebar } from '../../chat/agents/index.ts';
import { catchUpWith } from '../../chat/conversations/index.ts';
import { isOverlayOpen, placedPage } from '../../ground/layout/index.ts';
import { onPlace, stillHere } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { state } from '../../ground/window-state.ts';
import { embedFailed, screens } from './screen-pane.ts';

/** The owner has just opened it: its page gets their keys as soon as it is in sight. */
let takesKeys = false;

const show = (rect?: PageRect) =>
  qv2Here()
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
    takesKeys = !isOverlayOpen(); // in another language it is only built anew
    page.keepOn(root);
    return { destroy: page.release };
  },
};

/** Hides the canvas until the answer is called, for a drag whose pointer it would swallow. */
export const stepCanvasAside = page.stepAside;

export function startLiveTeam() {
  whenSignedIn(async () => (await appInfo()).has_team_canvas && screens.offer('team', async () => canvas), {
    wait: false,
  });
  qv2.onEmbedReplace(page.sendAgain);
  onPlace('business', () => page.isShown() && void show());
  qv2.onTeamOpenAgent((agentId, conversationId) => void openFromCanvas(agentId, conversationId));
}

async function openFromCanvas(agentId: string, conversationId: string) {
  void qv2.focusPage('window'); // or what the owner types next would be a command to the team
  const here = stillHere('conversation');
  if (!agentById(agentId)) await addToList(agentId);
  if (here()) await catchUpWith(agentId, conversationId);
}

/** The canvas also shows agents that the sidebar doesn't. One that can't be read opens without its name. */
async function addToList(agentId: string) {
  const { roster } = state;
  const answer = await qv2Here()
    .agentGet(agentId)
    .catch(() => undefined);
  const agent = answer && 'agent' in answer ? answer.agent : answer;
  if (!agent?.id || agentById(agent.id)) return;
  roster.agents.push({ agent });
  renderSidebar();
}
