// Picking several agents in the list, and the bar that pauses or activates them together.
import { iconButton } from '../../../../controls/icon-button.ts';
import { $, button, el } from '../../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { formatNumber } from '../../../../words/figures.ts';
import { t, tf } from '../../../../words/lookup.ts';
import { stateOfVisit, onPlace, stillHere } from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { sayAside } from '../../run/index.ts';
import { offerToStop } from '../../work-place/index.ts';

const picking = stateOfVisit('business', () => ({ ids: new Set<string>(), isSending: false }));

let bar: { element: HTMLElement; count: HTMLElement; changes: HTMLButtonElement[] } | undefined;
let reloadRoster: () => Promise<void>;

export function startBulkBar(reload: () => Promise<void>) {
  reloadRoster = reload;
  onPlace('business', renderBulkBar);
}

export function togglePick(agentId: string) {
  if (!picking().ids.delete(agentId)) picking().ids.add(agentId);
  renderBulkBar();
}

export function renderBulkBar() {
  const { ids, isSending } = picking();
  // unpick agents that were archived meanwhile: setting the status of an archived agent would restore it
  for (const id of ids) if (!state.roster.agents.some(({ agent }) => agent.id === id)) ids.delete(id);

  $('agent-list').classList.toggle('picking', ids.size > 0);
  for (const row of $('agent-list').querySelectorAll<HTMLElement>('[data-agent]')) {
    const marker = row.querySelector('.pick');
    const isPicked = String(ids.has(row.dataset.agent ?? ''));
    if (marker && marker.ariaChecked !== isPicked) marker.ariaChecked = isPicked;
  }

  if (!ids.size) return removeBar();
  bar ??= makeBar();
  bar.count.textContent = `${formatNumber(ids.size)} ${t('selected_count')}`;
  for (const change of bar.changes) change.ariaDisabled = String(isSending);
}

function makeBar() {
  const count = el('span', 'bulk-count');
  count.role = 'status';
  const changes = [
    button(
      'ghost tiny-btn',
      () => t('pause'),
      () => setStatus('paused'),
    ),
    button(
      'ghost tiny-btn',
      () => t('activate'),
      () => setStatus('active'),
    ),
  ];
  const element = el('div', 'bulk-bar');
  const acts = el('div', 'bulk-acts');
  acts.append(
    ...changes,
    iconButton('close', () => t('clear_selection'), clearPicks),
  );
  element.append(count, acts);
  $('agent-list').before(element);
  return { element, count, changes };
}

function removeBar() {
  if (bar?.element.contains(document.activeElement)) {
    $('agent-list').querySelector<HTMLElement>('[data-agent]')?.focus({ preventScroll: true });
  }
  bar?.element.remove();
  bar = undefined;
}

function clearPicks() {
  picking().ids.clear();
  renderBulkBar();
}

async function setStatus(status: 'paused' | 'active') {
  const ours = qv2OfOpenBusiness();
  const own = picking();
  if (own.isSending) return;
  const here = stillHere('business');
  const sent = [...own.ids];
  own.isSending = true;
  renderBulkBar();
  const outcomes = await Promise.allSettled(sent.map((id) => ours.updateAgent(id, { status })));
  own.isSending = false;
  for (const id of sent) own.ids.delete(id);

  const failed = outcomes.filter((outcome) => outcome.status === 'rejected').length;
  const words = status === 'paused' ? 'pause_selected_failed' : 'activate_selected_failed';
  if (failed) sayAside(() => tf(words, { failed, total: sent.length }));
  if (status === 'paused') void offerToStop('pause', sent);
  if (!here()) return;
  renderBulkBar();
  await reloadRoster();
}
