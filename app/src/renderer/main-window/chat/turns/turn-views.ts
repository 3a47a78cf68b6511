// The files, pages and log of one turn, each in a tab beside the conversation.
import { cut } from '../../../../shared/cut.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el, type Words } from '../../../shared/element.ts';
import { minutesAndSeconds } from '../../../shared/platform-time.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { openInBrowser, openPanel, sidePane } from '../../ground/layout/index.ts';
import { state } from '../../ground/window-state.ts';
import { artifactGrid } from '../made/index.ts';
import { quietStepLabel, STEP_FAILED } from '../run/index.ts';
import type { TurnPage } from './turn-pages.ts';
import type { TurnStep, TurnWork } from './turn-work.ts';

const views = {
  files: { titleKey: 'turn_files_title', icon: 'file' },
  'browser-log': { titleKey: 'turn_browser_title', icon: 'layers' },
  log: { titleKey: 'turn_log_title', icon: 'list' },
} as const;

const longestStep = 400;
const longestError = 300;

export function openTurnFiles({ files }: TurnWork) {
  openTurnPane('files').append(artifactGrid(files));
}

export function openTurnBrowser({ runs, pages, browserSteps }: TurnWork) {
  const isLive = state.run.busy && runs.some(({ id }) => id === state.run.runId);
  if (isLive && sidePane.hasLiveView()) return void sidePane.show('browser');
  const body = openTurnPane('browser-log');
  if (isLive) body.append(el('p', 'turn-note', () => t('turn_browser_live')));
  if (pages.length) body.append(head('turn_browser_pages'), ...pages.map(pageButton));
  if (pages.length && browserSteps.length) body.append(head('turn_browser_steps'));
  if (browserSteps.length) body.append(stepList(browserSteps));
}

export function openTurnLog({ runs, steps }: TurnWork) {
  const body = openTurnPane('log');
  body.append(stepList(steps));
  const errors = runs.flatMap(({ tools }) =>
    (Array.isArray(tools) ? tools : []).flatMap((call) => call?.error || []),
  );
  if (!errors.length) return;
  const list = el('ol', 'turn-log errors');
  list.append(...errors.map((error) => logRow('failed', cut(String(error), longestError))));
  body.append(head('turn_log_errors'), list);
}

/** Closes the tabs of all turns. Called when another conversation is opened. */
export function closeTurnViews() {
  const ids = Object.keys(views);
  if (ids.some(sidePane.shows)) sidePane.hide();
  for (const id of ids) sidePane.closeTab(id);
}

function openTurnPane(id: keyof typeof views): HTMLElement {
  const { titleKey, icon } = views[id];
  if (!sidePane.hasRoom()) return openPanel(titleKey);
  const body = sidePane.open({ id, icon, title: () => t(titleKey) });
  sidePane.takeFocus();
  return body;
}

const head = (key: WordKey) => el('h2', 'turn-head', () => t(key));

function pageButton({ url, address, title }: TurnPage) {
  const words = el('span', 'meta');
  if (title) words.append(ownDirection('name', title));
  words.appendChild(el('span', title ? 'sub' : 'name', address)).dir = 'ltr';
  const row = button('list-row turn-page', undefined, () => openInBrowser(url));
  row.append(iconEl('globe', 14), words);
  return row;
}

function stepList(steps: TurnStep[]) {
  const list = el('ol', 'turn-log');
  for (const { event, ms } of steps) {
    const outcome = STEP_FAILED.has(event.event_type)
      ? 'failed'
      : event.event_type.endsWith('_completed')
        ? 'done'
        : '';
    const row = logRow(outcome, () => cut(quietStepLabel(event.metadata, event), longestStep));
    row.prepend(el('span', 'turn-log-time', ms < 0 ? '' : minutesAndSeconds(ms)));
    list.append(row);
  }
  return list;
}

/** The row of a step in the log. The icon marks the end of a step, because the start often has the same words. */
function logRow(outcome: 'failed' | 'done' | '', words: Words) {
  const row = el('li', `turn-log-row ${outcome}`.trim());
  const mark = outcome ? iconEl(outcome === 'done' ? 'check' : 'warning', 13) : el('span', 'icon');
  row.append(mark, el('bdi', '', words));
  return row;
}
