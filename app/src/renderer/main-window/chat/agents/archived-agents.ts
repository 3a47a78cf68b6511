// Archives and restores agents. An archived agent disappears from the sidebar without being deleted.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import type { Agent } from '../../../../shared/records/basics.ts';
import { showDialog } from '../../../controls/dialogs.ts';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { $, el } from '../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { t } from '../../../words/lookup.ts';
import { destinations, isDialogOpen, openPanel, VIEW_REFRESH } from '../../ground/layout/index.ts';
import { moveTo, place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { archiveRow, loadIntoChat } from '../conversations/index.ts';
import { offerToStop } from '../work-place/index.ts';
import { isManager } from './agent-names.ts';
import { formDialog } from './form-dialog.ts';
import { firstAgentId, loadSidebar } from './roster.ts';
import { renderSidebar } from './sidebar.ts';

export function startAgentArchive() {
  destinations.offer('btn-agent-archive', openAgentArchive);
  VIEW_REFRESH.archived_agents = openAgentArchive;
}

/** Archives an agent, after asking the owner. Does nothing for the manager. */
export async function requestArchiveAgent({ id, name }: Pick<Agent, 'id' | 'name'>) {
  const own = qv2OfOpenBusiness();
  if (!id || isManager(id) || isDialogOpen()) return;
  const here = stillHere('business');
  const { dialog, fields, actions, cancel, action } = formDialog(
    { title: () => t('archive_agent') },
    'agent-archive-dialog',
  );
  fields.append(
    el('bdi', 'agent-name', name),
    el('p', 'muted', () => t('archive_hint')),
  );
  const confirm = action(
    'primary',
    () => t('archive_agent'),
    async () => {
      await own.updateAgent(id, { status: 'archived' });
      dialog.close();
      void offerToStop('archive_agent', [id]);
      if (here()) await dropAgent(id);
    },
  );
  confirm.dataset.confirmArchive = id;
  actions.append(confirm);
  cancel.autofocus = true;
  await showDialog(dialog);
}

/**
 * Removes an archived agent from the window, and opens another agent if the archived one was open. Also works for the
 * manager, which may have been archived in the chart of the team.
 */
export async function dropAgent(agentId: string) {
  const { roster } = state;
  if (isManager(agentId)) roster.manager = null;
  roster.agents = roster.agents.filter(({ agent }) => agent.id !== agentId);
  renderSidebar();
  if (place.agentId === agentId) {
    const next = firstAgentId();
    if (next) void loadIntoChat(next);
    else {
      moveTo('');
      // no agent is left: the agent's card, which had the focus, is gone, so the button for a new agent gets the focus
      $('btn-new-agent').focus();
    }
  }
  await loadSidebar({ quiet: true, isShown: true });
}

export async function openAgentArchive() {
  const own = qv2OfOpenBusiness();
  const list = el('div');
  list.append(loadingNote('archived_agents'));
  openPanel('archived_agents').append(
    el('p', 'muted archive-note', () => t('archive_hint')),
    list,
  );
  try {
    const rows = (await own.archivedAgents()).agents.map((agent) => restorable(own, agent));
    list.replaceChildren(...(rows.length ? rows : [el('p', 'empty', () => t('archive_empty'))]));
  } catch (failure) {
    list.replaceChildren(failedNote(failure, openAgentArchive));
  }
}

function restorable(own: BusinessCalls, { id, name, role = '' }: Agent) {
  const { row, control } = archiveRow({
    title: name || id,
    sub: role,
    restoreLabel: () => t('restore_agent'),
    async restore() {
      // restored as paused, so that it doesn't start work unexpectedly
      await own.updateAgent(id, { status: 'paused' });
      await loadSidebar({ quiet: true });
      if (row.isConnected) await openAgentArchive();
    },
  });
  control.dataset.restoreAgent = id;
  return row;
}
