// The agent's name and status, and the buttons that pause and archive it.
import type { Agent } from '../../../../../shared/records/basics.ts';
import { oneWrite } from '../../../../controls/one-write.ts';
import { ownDirection } from '../../../../controls/row-parts.ts';
import { button, el } from '../../../../shared/element.ts';
import { roleLabel } from '../../../../words/role-label.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { localize } from '../../../../words/bound-texts.ts';
import { t } from '../../../../words/lookup.ts';
import { offerToStop } from '../../work-place/index.ts';
import { agentFace } from '../agent-face.ts';
import { isManagerRecord } from '../agent-names.ts';
import { openAgentArchive, requestArchiveAgent } from '../archived-agents.ts';
import { loadSidebar } from '../roster.ts';

export function headSection(agent: Agent): HTMLElement {
  const leads = isManagerRecord(agent);
  const words = el('div', 'meta');
  words.append(
    ownDirection('name drawer-name', agent.name),
    ownDirection('sub drawer-role', () => roleLabel(agent.role)),
  );
  const badge = el('span');
  const head = el('div', 'drawer-head');
  head.append(agentFace(agent), words, badge);

  const actions = el('div', 'drawer-agent-actions');
  actions.append(runControl(agent, badge));
  if (!leads) {
    const archive = actions.appendChild(
      button(
        '',
        () => t('archive_agent'),
        () => requestArchiveAgent(agent),
      ),
    );
    archive.dataset.archiveAgent = agent.id;
  }
  actions.append(button('ghost', () => t('archived_agents'), openAgentArchive));

  const top = el('section', 'drawer-top');
  top.dataset.writeRow = '';
  top.append(head, actions);
  return top;
}

/** A button that pauses or resumes the agent. Redraws only itself and `badge`, so that typed text in the card stays. */
function runControl(agent: Agent, badge: HTMLElement) {
  const own = qv2OfOpenBusiness();
  const isPaused = () => agent.status === 'paused';
  const control = button('', undefined, () => oneWrite(control, flip, { marks: false }));

  function paint() {
    localize(control, () => t(isPaused() ? 'activate' : 'pause'));
    localize(badge, () => t(isPaused() ? 'status_paused' : 'status_active'));
    badge.className = `status-badge ${isPaused() ? 'paused' : 'active'}`;
  }

  async function flip() {
    const status = isPaused() ? 'active' : 'paused';
    await own.updateAgent(agent.id, { status });
    agent.status = status;
    paint();
    void loadSidebar({ quiet: true });
    if (isPaused()) void offerToStop('pause', [agent.id]);
  }

  paint();
  return control;
}
