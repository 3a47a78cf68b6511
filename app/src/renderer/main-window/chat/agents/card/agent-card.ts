// The open agent's card, in a drawer over the chat. Each change is sent alone, with only the fields it affects: the
// platform merges these fields into the current record, and other fields could overwrite newer changes.
import './agent-card.css';
import type { Agent } from '../../../../../shared/records/basics.ts';
import { iconButton } from '../../../../controls/icon-button.ts';
import { loadingNote } from '../../../../controls/load-notes.ts';
import { $, el } from '../../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { t } from '../../../../words/lookup.ts';
import { isChatShown, isOverlayOpen, onMainArea, showChat } from '../../../ground/layout/index.ts';
import { onPlace, place, stillHere } from '../../../ground/place/index.ts';
import { hideConversationPanel } from '../../conversations/index.ts';
import { currentAgent } from '../agent-names.ts';
import { capabilitiesSection } from './capabilities.ts';
import { channelsSection } from './channels.ts';
import { headSection } from './head.ts';
import { hierarchySection } from './hierarchy.ts';
import { profileSection } from './profile.ts';

let shown: { drawer: HTMLElement; here: () => boolean } | undefined;

export function startAgentCard() {
  onPlace('entered', () => shown && !shown.here() && closeAgentDrawer());
  onMainArea(() => isChatShown() || closeAgentDrawer());
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || !shown || isOverlayOpen()) return;
    event.preventDefault();
    closeAgentDrawer();
  });
}

export const toggleAgentDrawer = () => (shown ? closeAgentDrawer() : openAgentDrawer());

/** Opens the card and reads all its data afresh. A section whose read fails is left out. */
async function openAgentDrawer() {
  const own = qv2OfOpenBusiness();
  const { agentId } = place;
  if (!agentId) return;
  const body = showDrawer();
  const [identity, team, capabilities] = await Promise.all([
    own.agentIdentity(agentId).catch(() => null),
    own.agentTeam(agentId).catch(() => null),
    own.agentCapabilities(agentId).catch(() => null),
  ]);
  if (!body.isConnected) return;
  const agent = joinRecords(agentId, identity?.agent, currentAgent());
  const sections = [
    headSection(agent),
    identity && channelsSection(identity),
    team && hierarchySection(agentId, team),
    profileSection(agent, () => body.querySelector('.drawer-top')?.replaceWith(headSection(agent))),
    capabilities && capabilitiesSection(agentId, capabilities),
  ];
  body.replaceChildren(...sections.filter((section) => section !== null));
}

function closeAgentDrawer() {
  if (shown?.drawer.contains(document.activeElement)) $('btn-agent-card').focus();
  shown?.drawer.remove();
  shown = undefined;
  $('btn-agent-card').ariaExpanded = 'false';
}

/** Opens the drawer and returns its body. */
function showDrawer() {
  closeAgentDrawer();
  showChat();
  hideConversationPanel();
  const title = el('h2', '', () => t('agent_card'));
  title.id = 'drawer-title';
  const head = el('header');
  head.append(
    title,
    iconButton('close', () => t('close'), closeAgentDrawer),
  );
  const body = el('div', 'drawer-body');
  body.append(loadingNote());

  const drawer = Object.assign(el('aside'), { id: 'agent-drawer', tabIndex: -1 });
  drawer.setAttribute('aria-labelledby', title.id);
  drawer.append(head, body);
  $('conv-panel').after(drawer);
  drawer.focus();
  shown = { drawer, here: stillHere('agent') };
  $('btn-agent-card').ariaExpanded = 'true';
  return body;
}

/** The agent's own record, with missing fields taken from its row in the roster. */
function joinRecords(id: string, own: Agent | undefined, listed: Agent | null): Agent {
  return {
    id,
    name: own?.name || listed?.name || '',
    role: own?.role || listed?.role,
    status: own?.status || listed?.status,
    persona: own?.persona ?? listed?.persona,
    metadata: { ...listed?.metadata, ...own?.metadata },
  };
}
