// Switches the sidebar between agents and apps. The styles follow the class `side-mode-apps` on the body.
import { $ } from '../../../shared/element.ts';
import { nameField } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';
import { closeWorkspace, destinations, onPanel, sideFold } from '../../ground/layout/index.ts';
import { paintApps } from './apps-list.ts';

const tabs = { agents: 'btn-agents-home', apps: 'btn-apps-home' } as const;

export function startSideMode() {
  destinations.offer(tabs.agents, goToAgents);
  destinations.offer(tabs.apps, goToApps);
  destinations.offer('btn-search-agents', () => {
    goToAgents();
    unfold();
    $('agent-search').focus();
  });
  onPanel((titleKey) => {
    if (titleKey === 'apps_title' && !document.body.classList.contains('side-mode-apps')) setMode('apps');
  });
  $('side-tabs').onkeydown = stepTabs;
}

function goToAgents() {
  setMode('agents');
  closeWorkspace();
}

function goToApps() {
  unfold();
  setMode('apps');
  return destinations.go('btn-apps');
}

/** Expands the collapsed sidebar, which has room for the agents only. */
function unfold() {
  if (sideFold.folded()) sideFold.set(false);
}

function setMode(mode: keyof typeof tabs) {
  const hadFocus = document.activeElement?.closest('#side-tabs, #side-apps-place, #side-links, .agents');
  document.body.classList.toggle('side-mode-apps', mode === 'apps');
  for (const id of Object.values(tabs)) {
    $(id).ariaSelected = String(id === tabs[mode]);
    $(id).tabIndex = id === tabs[mode] ? 0 : -1;
  }
  if (hadFocus) $(tabs[mode]).focus();
  nameField($('agent-search'), () => t(mode === 'apps' ? 'myApps.search' : 'agent_search'));
  paintApps();
}

/** Moves between the tabs by key. There are only two tabs, so both arrow keys lead to the other one. */
function stepTabs({ key, target }: KeyboardEvent) {
  const other = target === $(tabs.agents) ? tabs.apps : tabs.agents;
  const next = { ArrowLeft: other, ArrowRight: other, Home: tabs.agents, End: tabs.apps }[key];
  if (next) destinations.go(next);
}
