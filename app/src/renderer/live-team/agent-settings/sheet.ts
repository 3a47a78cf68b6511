// The settings of an agent: its details, standing tasks and connections.
import './agent-settings.css';
import { fill, h } from '../../shared/h.ts';
import { avatarEl } from '../card-parts/faces.ts';
import { makeSheet } from '../chrome/sheet.ts';
import { dataArrived } from '../live-model/board.ts';
import { connLoad } from '../live-model/agent-connections.ts';
import type { Agent } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { TW } from '../team-view/wall-state.ts';
import { t, tKey } from '../words/words.ts';
import { connectionsTab } from './connections-tab.ts';
import { detailsTab } from './details-tab.ts';
import { AGS, draftOf, readRecord, type SettingsTab } from './settings-state.ts';
import { tasksTab } from './tasks-tab.ts';

const TABS: Record<SettingsTab, (agent: Agent) => HTMLElement> = {
  info: detailsTab,
  tasks: tasksTab,
  conn: connectionsTab,
};

const problem = h('p.problem', { role: 'alert', hidden: true });
const body = h('.sheet-body');
const tabs = h('.segmented');

const sheet = makeSheet('agent-settings', 'agent-settings', {
  isBusy: () => AGS.busy,
  closed: () => (AGS.id = ''),
  fallback: () => TW.cards.get(AGS.id)?.el,
});

AGS.close = sheet.close;
AGS.say = (words) => {
  problem.textContent = words;
  problem.hidden = !words;
};
dataArrived.add(() => void (AGS.id && !S.byId.has(AGS.id) && sheet.close()));
// reads the agent again when the window gets the focus, as the owner may have connected a service in another window
addEventListener('focus', () => {
  if (!sheet.isOpen() || AGS.busy) return;
  if (AGS.tab === 'conn') void connLoad(true);
  void readRecord();
});

export function agsOpen(agent: Agent) {
  Object.assign(AGS, { id: agent.id, full: undefined, busy: false, draft: draftOf(agent.id) });
  sheet.el.ariaLabel = `${t('ag_title')}: ${agent.name}`;
  fill(sheet.el, sheet.head(avatarEl(agent), h('h2', { dir: 'auto' }, agent.name)), tabs, body, problem);
  sheet.open();
  showTab(agent, 'info');
  void connLoad();
  void readRecord();
}

function showTab(agent: Agent, tab: SettingsTab) {
  if (AGS.busy) return;
  AGS.tab = tab;
  AGS.say('');
  const names = Object.keys(TABS) as SettingsTab[];
  fill(
    tabs,
    names.map((name) =>
      h(
        'button',
        { type: 'button', 'aria-pressed': String(name === tab), onclick: () => showTab(agent, name) },
        tKey(`ag_t_${name}`),
      ),
    ),
  );
  fill(body, TABS[tab](S.byId.get(agent.id) ?? agent));
  (tabs.children[names.indexOf(tab)] as HTMLElement).focus({ preventScroll: true });
  if (tab === 'conn') void connLoad(true);
}
