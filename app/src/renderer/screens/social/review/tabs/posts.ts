// The posts of the reviewed content (item): when, and on which networks.
import { button } from '../../../../shared/element.ts';
import { postStatusBadge } from '../../post-status.ts';
import { whenDifferent } from '../../../../shared/when-different.ts';
import { liveRows } from '../../../../shared/rows-by-id.ts';
import { fill, h } from '../../../host/index.ts';
import { networkLabel, networkTile } from '../../../kits/social/index.ts';
import { postTime } from '../../post-time.ts';
import type { Post } from '../../records.ts';
import { postErrorText } from '../../rules/post-text.ts';
import { named, t } from '../../words.ts';
import type { OpenTab } from './tab.ts';

export const postsTab: OpenTab = (_, { id, state, hub }) => {
  const plan = button('primary', t('sched.title'), () => hub.openSheet('schedule', { item: id }));
  const none = h('p.muted', t('review_slots.none'));
  const list = h('ul.panel-rows');
  const rows = liveRows<Post>(list, (post) => {
    const open = h('button.list-row.hub-post', {
      type: 'button',
      onclick: () => hub.openSheet('post', post.id),
    });
    const when = whenDifferent();
    return {
      row: h('li', open),
      update: (now) => when([now, hub.zone()], () => fill(open, describe(now, hub.zone()))),
    };
  });

  function update() {
    const { posts } = state.detail!;
    rows.show(posts);
    none.hidden = posts.length > 0;
    plan.hidden = state.detail!.item.stage === 'archived';
  }
  update();
  return { node: h('.ns-stack', h('.ns-row', plan), none, list), update };
};

function describe({ platform, format, at, status, error }: Post, zone: string) {
  return [
    networkTile(platform, { size: 24 }),
    h(
      'span.meta',
      h('span.name', networkLabel(platform), format !== 'post' && format && ` · ${named('formats', format)}`),
      h('span.sub', postTime(at, zone)),
      error && h('span.failure', postErrorText(error)),
    ),
    postStatusBadge(status),
  ];
}
