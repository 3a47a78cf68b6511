// The comments on the shown version. Pressing a comment moves the video to the comment's second.
import { busyButton } from '../../../../controls/busy-button.ts';
import { choiceButtons } from '../../../../controls/choice-buttons.ts';
import { liveRows, type LiveRow } from '../../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../../shared/when-different.ts';
import { badge, fill, h, repaint } from '../../../host/index.ts';
import { formatTime } from '../../../kits/social/index.ts';
import type { ReviewComment } from '../../records.ts';
import { t } from '../../words.ts';
import type { CommentFilter } from '../derive.ts';
import type { OpenTab } from './tab.ts';

const FILTERS: readonly CommentFilter[] = ['open', 'all'];

export const commentsTab: OpenTab = (_, review, { pick }) => {
  const { hub } = review;
  const filters = choiceButtons(
    { class: 'segmented', name: () => t('review.tabs.comments') },
    FILTERS,
    (filter) =>
      h(
        'button',
        {
          type: 'button',
          onclick() {
            review.chosen.filter = filter;
            review.draw();
          },
        },
        t(filter === 'open' ? 'review.filterOpen' : 'review.filterAll'),
      ),
  );
  const none = h('p.muted', t('review.noComments'));
  const list = h('ul.review-comments');
  const rows = liveRows(list, commentRow, filters.node);
  const footer = h('p.ns-faint', t('review.footer'));

  function commentRow({ id }: ReviewComment): LiveRow<ReviewComment> {
    const main = h('button.review-comment', { type: 'button' });
    const acts = h('.ns-row');
    const row = h('li', main, acts);
    const when = whenDifferent();
    const set = (text: string, status: 'open' | 'resolved') =>
      busyButton('ghost tiny-btn', text, () => review.change(() => hub.calls.setComment(id, status)));
    return {
      row,
      update(comment) {
        const { status } = comment;
        main.onclick = () => pick(comment);
        const isSelected = review.derived().selected?.id === id;
        main.ariaPressed = String(isSelected);
        when(comment, () => {
          fill(main, describe(comment));
          repaint(acts, () => [
            status !== 'resolved' && set(t('review.close'), 'resolved'),
            status !== 'open' && set(t('review.reopen'), 'open'),
          ]);
        });
      },
    };
  }

  function update() {
    const { comments } = review.derived();
    filters.mark(review.chosen.filter);
    rows.show(comments);
    none.hidden = comments.length > 0;
  }
  update();
  return { node: h('.ns-stack', h('div', filters.node), none, list, footer), update };
};

function describe({ seconds, isClaudes, versionNumber, status, addressedIn, body, reply }: ReviewComment) {
  const standing = {
    open: () => badge(t('review.statusOpen'), 'warn'),
    addressed: () => badge(t('review.statusAddressed', { n: addressedIn }), 'accent'),
    resolved: () => badge(t('review.statusResolved'), 'ok'),
  }[status];
  return [
    h(
      'span.review-comment-head',
      h(
        'b',
        { dir: seconds === null ? '' : 'ltr' },
        seconds === null ? t('review.wholeVersion') : formatTime(seconds),
      ),
      h('span', t(isClaudes ? 'review.authorClaude' : 'review.authorOwner')),
      h('span', t('review.onVersion', { n: versionNumber })),
      standing(),
    ),
    h('span.review-comment-body', { dir: 'auto', 'data-row-name': '' }, body),
    reply && h('span.muted', t('review.claudeSays'), ' ', h('bdi', reply)),
  ];
}
