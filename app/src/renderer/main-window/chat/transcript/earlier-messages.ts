// The button above the first message, which loads earlier messages, a limited number at a time.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { el } from '../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import type { TranscriptPlace } from './message-row.ts';

interface Rows {
  oldestId(): string | undefined;
  /** Adds earlier messages. Returns how many of them were new. */
  addAbove(messages: ChatMessage[]): number;
  onFailure(failure: unknown): void;
}

export function earlierMessages(place: TranscriptPlace, rows: Rows) {
  const own = qv2OfOpenBusiness();
  const control = el('button', 'earlier-control ghost hidden');
  /** What is known about earlier messages. Replaced together with the rows, so that a late answer is ignored. */
  let above: { loading: boolean; hasMore?: boolean } = { loading: false };
  let listIsFull = false;

  const exist = () => above.hasMore ?? listIsFull;

  function paint() {
    const { loading } = above;
    control.classList.toggle('hidden', !(exist() && rows.oldestId()));
    control.ariaDisabled = String(loading); // not `disabled`, so that the button keeps the focus for the next press
    localize(control, () => t(loading ? 'working' : 'load_earlier'));
  }

  /** Loads earlier messages. True if rows were added. */
  async function load() {
    const asked = above;
    const oldestId = rows.oldestId();
    let added = 0;
    if (asked.loading || !oldestId) return false;
    asked.loading = true;
    paint();
    try {
      const page = await own.olderMessages(place.agentId, place.conversationId, oldestId);
      if (asked !== above) return false;
      asked.hasMore = Boolean(page.has_more);
      // an answer without new messages counts as the last: otherwise the same messages would be loaded again and again
      added = rows.addAbove(page.messages ?? []);
      if (!added) asked.hasMore = false;
    } catch (failure) {
      if (asked === above) rows.onFailure(failure);
    }
    asked.loading = false;
    paint();
    return added > 0;
  }

  control.addEventListener('click', () => void load());
  return {
    control,
    exist,
    load,
    offer(full: boolean) {
      listIsFull = full;
      paint();
    },
    forget() {
      above = { loading: false };
      listIsFull = false;
      paint();
    },
  };
}
