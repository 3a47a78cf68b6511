// The tab of comments under published posts.
import { busyButton } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { grownList } from '../../../shared/long-list.ts';
import { emptyNote, h, loadedView, type ScreenContext } from '../../host/index.ts';
import type { AudienceComment } from '../audience-records.ts';
import type { Hub, HubView } from '../hub.ts';
import { t } from '../words.ts';
import { commentList, commentRow } from './comment-row.ts';

export function commentsTab(ctx: ScreenContext, hub: Hub): HubView {
  const rows = h('tbody');
  const headings = (['post', 'platform', 'who', 'text', 'when'] as const).map((name) =>
    t(`inbox.cols.${name}`),
  );
  const table = h(
    'table.hub-inbox-table',
    h('thead', h('tr', [...headings.map((heading) => h('th', heading)), h('td')])),
    rows,
  );
  const draw = commentList(rows, hub.zone, (comment) => {
    const { postTitle: title, postPicture: picture, slot } = comment;
    const post = { title, picture, open: () => hub.openSheet('post', slot) };
    return commentRow(ctx, hub, comment, { post, onChanged: () => {} }).nodes;
  });
  const shown = grownList(rows, draw);

  /** Adds the post's title and picture, from its item in the hub, else from the comment. */
  function withPost(comment: AudienceComment): AudienceComment {
    const item = hub.state.items.find(({ id }) => id === comment.item);
    if (!item) return comment;
    return { ...comment, postTitle: item.title, postPicture: item.cover?.poster || comment.postPicture };
  }

  const view = loadedView(ctx, {
    load: () => hub.calls.comments(hub.filter.platform),
    paint(comments) {
      shown.show(comments.map(withPost));
      return comments.length ? table : emptyNote(t('inbox.noComments'));
    },
  });
  const refresh = busyButton('ghost tiny-btn', '', view.reload);
  refresh.append(iconEl('refresh', 16));
  refresh.ariaLabel = t('refresh');
  refresh.dataset.tip = t('refresh');
  return {
    node: h('div', h('.hub-inbox-bar', refresh), view.node),
    refresh: view.reload,
    update: () => view.repaint(),
  };
}
