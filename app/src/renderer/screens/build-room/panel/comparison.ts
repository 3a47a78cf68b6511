// The view that compares two pictures side by side.
import { h } from '../../host/index.ts';
import { button } from '../../kits/making/index.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { titleOf, type Entry } from './desk-entries.ts';
import { mediaView } from './media-view.ts';

export function comparison({ ctx }: Room, actions: RoomActions, both: Entry[], back: () => void) {
  const views = both.map((entry) => ({ entry, view: mediaView(ctx, entry.result, actions) }));
  const node = h(
    '.wr-panel-page',
    h(
      '.ns-row',
      h('h3.ns-grow', t('cr_wr_dl_compare')),
      button(t('cr_wr_dl_close_compare'), back, { kind: 'plain' }),
    ),
    h('p.ns-faint', t('cr_wr_dl_read_only')),
    h(
      '.wr-compared',
      views.map(({ entry, view }) => h('section', h('h4', { dir: 'auto' }, titleOf(entry)), view.node)),
    ),
  );
  return { node, leave: () => views.forEach(({ view }) => view.leave()) };
}
