// The feed, a list of what the team does now, beside the cards on the platform's site. The app hides this column, and
// shows the feed in its own chat column.
import { $ } from '../../shared/element.ts';
import { h } from '../../shared/h.ts';
import { replaceRows } from '../../shared/replace-rows.ts';
import { ico } from '../page/icons.ts';
import { clip } from '../page/text.ts';
import { relTime } from '../words/relative-time.ts';
import { t, tKey } from '../words/words.ts';
import { feedItems, type FeedItem } from './feed-items.ts';
import { feedFace, feedName } from './people.ts';

let list: HTMLElement | undefined;
let drawn = '';

export function buildFeed(open: (item: FeedItem) => void) {
  list = h('.feed-list', { id: 'feedList' });
  list.addEventListener('click', (event) => {
    const key = (event.target as Element).closest<HTMLElement>('[data-key]')?.dataset.key;
    const item = feedItems().find((one) => one.key === key);
    if (item) open(item);
  });
  $('feed').replaceChildren(h('header', h('span.dot'), h('h2', t('feedTitle'))), list);
}

/** Makes the next update redraw the feed, for example after the owner has chosen other pictures for the agents. */
export const forgetFeed = () => void (drawn = '');

/** Redraws the feed when an item has changed, and once a minute to update the times. */
export function wallFeed() {
  if (!list) return;
  const items = feedItems();
  const sig = `${Math.floor(Date.now() / 60_000)}|${items.map(({ key }) => key).join()}`;
  if (sig === drawn) return;
  drawn = sig;
  const { scrollTop } = list;
  replaceRows(list, items.length ? items.map(row) : [h('p.muted', t('feedEmpty'))], 'key');
  list.scrollTop = scrollTop;
}

function row({ key, at, from, to, toName, text, st }: FeedItem) {
  const receives = to || toName;
  return h(
    'button.feed-row',
    { type: 'button', class: st, dataset: { key } },
    h('span.faces', feedFace(from), to !== '' && feedFace(to)),
    h(
      'span.words',
      h(
        'span.names',
        h('bdi', feedName(from)),
        receives && [ico('next'), h('bdi', to ? feedName(to) : toName)],
      ),
      text && h('span.text', { dir: 'auto' }, clip(text, 170)),
      h('small', h('b', tKey(`st_${st}`)), ` · ${relTime(at)}`),
    ),
  );
}
