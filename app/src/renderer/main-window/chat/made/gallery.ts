// Everything that was made in the open conversation: a count in the chat's head, and the cards.
import { newest } from '../../../../shared/late-answers.ts';
import type { Artifact, ArtifactList } from '../../../../shared/records/media.ts';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { $, el } from '../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { t } from '../../../words/lookup.ts';
import { currentView, openPanel, sidePane, VIEW_REFRESH } from '../../ground/layout/index.ts';
import { onPlace, place, stillHere, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { readArtifacts } from '../run/index.ts';
import { artifactCard } from './artifact-card.ts';
import { distinctArtifacts } from './distinct-artifacts.ts';

const begin = newest();

export function startGallery() {
  $('btn-artifacts').onclick = VIEW_REFRESH.artifacts_title = openArtifacts;
  sidePane.onChange(() => sidePane.shows('made') && reload());
  onPlace('entered', () => {
    paintCount(0);
    sidePane.bodyOf('made')?.replaceChildren(place.agentId ? loadingNote('artifacts_title') : emptyNote());
  });
  whenOpened.fill('madeCount', followConversation);
  whenSettled.fill('madeCount', followConversation);
}

/** Opens the gallery. In a new conversation, the gallery shows what the agent made in all conversations. */
export function openArtifacts() {
  if (!sidePane.hasRoom()) openPanel('artifacts_title');
  else if (!sidePane.shows('made')) return void sidePane.show('made');
  reload();
}

function shownBody() {
  if (sidePane.shows('made')) return sidePane.bodyOf('made');
  return currentView() === 'artifacts_title' ? $('workspace-body') : undefined;
}

/** Asks the platform again, since the last answer of `readArtifacts` may lack what a running agent has made later. */
function reload() {
  const body = shownBody();
  if (!place.agentId) return body?.replaceChildren(emptyNote());
  if (!body?.querySelector('.artifact-grid')) body?.replaceChildren(loadingNote('artifacts_title'));
  void paintFrom(askPlatform);
}

/** Shows the answer of `readArtifacts`. If that has failed while the gallery shows, asks again to show the error. */
function followConversation() {
  const here = stillHere('conversation');
  void paintFrom(async () => (await readArtifacts()) ?? (here() && shownBody() ? askPlatform() : null));
}

const askPlatform = () => qv2OfOpenBusiness().listArtifacts(place.agentId, place.conversationId);

async function paintFrom(read: () => Promise<ArtifactList | null>) {
  const [here, isNewest] = [stillHere('conversation'), begin()];
  const isWanted = () => here() && isNewest();
  try {
    const list = await read();
    if (!list || !isWanted()) return;
    if (place.conversationId) paintCount(list.artifacts.length);
    const body = shownBody();
    if (body) paintList(body, list);
  } catch (failure) {
    if (isWanted()) shownBody()?.replaceChildren(failedNote(failure, reload));
  }
}

function paintCount(count: number) {
  $('artifacts-badge').textContent = count ? String(count) : '';
  $('artifacts-badge').classList.toggle('hidden', !count);
}

function paintList(body: HTMLElement, { enabled, artifacts }: ArtifactList) {
  if (!enabled) return body.replaceChildren(el('p', 'empty', () => t('artifacts_off')));
  if (!artifacts.length) return body.replaceChildren(emptyNote());
  const grid = body.querySelector<HTMLElement>('.artifact-grid') ?? el('div', 'artifact-grid');
  if (!grid.parentNode) body.replaceChildren(grid);
  paintCards(grid, distinctArtifacts(artifacts));
}

/** Draws the cards. An unchanged card stays, with its focus and with the place where its file was saved. */
function paintCards(grid: HTMLElement, artifacts: Artifact[]) {
  const drawn = new Map(
    [...grid.querySelectorAll<HTMLElement>('.artifact-card')].map((card) => [card.dataset.shows, card]),
  );
  const cards = artifacts.map((artifact) => {
    const shows = JSON.stringify(artifact);
    const card = drawn.get(shows) ?? artifactCard(artifact);
    drawn.delete(shows);
    card.dataset.shows = shows;
    return card;
  });
  replaceRows(grid, cards, 'shows');
}

function emptyNote() {
  const note = el('p', 'empty');
  note.append(
    el('strong', '', () => t('artifacts_empty')),
    el('span', '', () => t('side_made_empty')),
  );
  return note;
}
