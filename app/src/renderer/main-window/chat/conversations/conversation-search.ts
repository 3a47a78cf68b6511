// Searches the conversations of one agent or of all. While there is a query, its results replace the list.
import { cut } from '../../../../shared/cut.ts';
import { newest } from '../../../../shared/late-answers.ts';
import { plainLine } from '../../../../shared/plain-line.ts';
import type { ConversationSearchHit } from '../../../../shared/records/chat.ts';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { ownDirection, pressableRow } from '../../../controls/row-parts.ts';
import { $, el } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { relTime } from '../../../words/relative-time.ts';
import { place } from '../../ground/place/index.ts';

interface Neighbours {
  /** Opens a conversation at the message that was found. `writtenAt` is the time of this message. */
  openHit(agentId: string, conversationId: string, writtenAt: string): unknown;
  /** Shows the list of conversations again, when the query is too short. */
  showList(): void;
}

const pauseMs = 300;

let neighbours: Neighbours;
let convSearchAll = false;
let convSearchTimer: number | undefined;
const begin = newest();

const box = () => $<HTMLInputElement>('conv-search');
const query = () => box().value.trim();

export const isSearching = () => query().length >= 2;

export function startConversationSearch(given: Neighbours) {
  neighbours = given;
  box().oninput = searchSoon;
  box().onkeydown = (event) => {
    if (event.key !== 'ArrowDown' || isComposing(event)) return;
    event.preventDefault();
    $('conv-list').querySelector<HTMLElement>('.conv-item')?.focus();
  };
  $('conv-scope').onclick = () => searchIn(convSearchAll ? 'this agent' : 'all agents');
  paintScope();
}

/** Sets the scope and focuses the search box. */
export function searchIn(scope: 'this agent' | 'all agents') {
  convSearchAll = scope === 'all agents';
  paintScope();
  searchAgain();
}

function searchAgain() {
  searchSoon();
  box().focus();
}

export function endSearch() {
  dropSearch();
  box().value = '';
}

function paintScope() {
  const scope = localize($('conv-scope'), () => t(convSearchAll ? 'all_agents' : 'nav_search_here'));
  scope.ariaPressed = String(convSearchAll);
}

function dropSearch() {
  clearTimeout(convSearchTimer);
  begin(); // the results of a search still under way no longer count
}

function searchSoon() {
  dropSearch();
  if (isSearching()) convSearchTimer = window.setTimeout(search, pauseMs);
  else neighbours.showList();
}

async function search() {
  const isWanted = begin();
  $('conv-list').replaceChildren(loadingNote());
  const found = await findRows().catch((failure) => [conversationLoadError(failure, searchAgain)]);
  if (isWanted()) $('conv-list').replaceChildren(...found);
}

async function findRows() {
  const own = qv2OfOpenBusiness();
  const { agentId } = place;
  const { hits, unsupported } = await (convSearchAll
    ? own.searchAllConversations(query())
    : own.searchConversations(agentId, query()));
  if (unsupported) return [conversationLoadError(null, searchAgain)];
  if (!hits?.length) return [el('p', 'empty', () => t('conv_search_empty'))];
  return hits.map((hit) => hitRow(hit, hit.agent_id || agentId));
}

export const conversationLoadError = (failure: unknown, retry: () => unknown) =>
  failedNote(failure, retry, 'conversations_load_failed');

function hitRow(hit: ConversationSearchHit, agentId: string) {
  const title = el('span', 'conv-title');
  if (convSearchAll && hit.agent_name) title.append(el('bdi', '', hit.agent_name), ' · ');
  title.append(el('bdi', '', () => hit.conversation_title || hit.title || t('no_title')));
  const row = pressableRow('conv-item conv-hit', () =>
    neighbours.openHit(agentId, hit.conversation_id, hit.created_at ?? ''),
  );
  row.append(
    title,
    ownDirection('conv-snippet', cut(plainLine(hit.snippet), 160)),
    el('span', 'conv-when', () => relTime(hit.created_at)),
  );
  return row;
}
