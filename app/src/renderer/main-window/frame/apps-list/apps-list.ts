// The apps of the open business in the sidebar. A click opens an app's preview in a window that is signed in to
// the platform.
import { route } from '../../../../shared/platform-path.ts';
import type { AppRecord } from '../../../../shared/records/panel.ts';
import { failedNote } from '../../../controls/load-notes.ts';
import { namedMark } from '../../../controls/row-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { leadsInto, walkByArrows } from '../../../shared/arrow-keys.ts';
import { $, button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { sayAside } from '../../chat/run/index.ts';
import { currentView, destinations, refreshPanel } from '../../ground/layout/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { appCatalogue, appIsPublished, onAppCatalogue, readApps } from '../../panels/my-apps/index.ts';
import { findApps } from './app-rules.ts';

const ROWS = '[data-app-id]';

/** The ids of apps whose window is about to open. */
const opening = new Set<string>();

const search = () => $<HTMLInputElement>('agent-search');
const isAppsMode = () => document.body.classList.contains('side-mode-apps');

export function startAppsList() {
  $('btn-new-app').onclick = createApp;
  walkByArrows($('side-apps'), ROWS);
  search().addEventListener('input', paintApps);
  search().addEventListener('keydown', leadsInto($('side-apps'), ROWS));
  window.addEventListener('desktop-language-change', paintApps);
  onPlace('business', () => {
    $('side-apps').replaceChildren();
    if (isAppsMode()) void readApps();
  });
  onAppCatalogue(paintApps);
}

/** Reads the apps again after a failure. If the apps panel is open, its own read updates this list too. */
function readAgain() {
  if (currentView() === 'apps_title') refreshPanel();
  else void readApps();
}

/** Shows the apps known so far. Opening the apps panel reads them again. */
export function paintApps() {
  if (isAppsMode()) replaceRows($('side-apps'), listContent(), 'appId');
}

function listContent(): HTMLElement[] {
  const { apps, failure } = appCatalogue();
  if (!apps) return [failure ? failedNote(failure, readAgain) : loadingApps()];
  if (!apps.length) return [noApps()];
  const found = findApps(apps, search().value);
  return found.length ? found.map(appRow) : [el('p', 'empty', t('myApps.noResults'))];
}

function appRow(app: AppRecord) {
  const row = button('list-row side-app', undefined, () => openApp(app.id));
  const published = appIsPublished(app);
  const dot = namedMark(
    el('span', published ? 'app-dot live' : 'app-dot'),
    t(published ? 'publish.published' : 'publish.notPublished'),
  );
  row.dataset.appId = app.id;
  // not `disabled`, which would drop the focus
  if (opening.has(app.id)) row.ariaDisabled = 'true';
  row.append(iconEl('grid', 15), el('bdi', 'name', app.name?.trim() || app.id), dot);
  return row;
}

async function openApp(appId: string) {
  if (opening.has(appId)) return;
  opening.add(appId);
  paintApps();
  try {
    await qv2.openAuthed(route`/apps/${appId}/preview`);
  } catch (failure) {
    sayAside(() => friendlyError(failure));
  }
  opening.delete(appId);
  paintApps();
}

const createApp = () => destinations.go('btn-build-system');

function loadingApps() {
  const note = el('div', 'load-note');
  note.role = 'status';
  note.append(el('span', 'spinner'), t('myApps.loadingApps'));
  return note;
}

function noApps() {
  const note = el('div', 'no-apps empty');
  note.append(el('strong', '', t('myApps.noApps')), button('', t('myApps.createFirst'), createApp));
  return note;
}
