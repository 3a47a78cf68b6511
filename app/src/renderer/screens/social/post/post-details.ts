// The dialog for one post on one network: its status, its results, and what the owner can do about it.
import '../inbox/inbox.css';
import { isAsShown } from '../../../controls/as-shown.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { button } from '../../../shared/element.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { t as tOfWindow } from '../../../words/lookup.ts';
import { badge, fill, h, openAddress, partOf, readFailure, repaint, type Child } from '../../host/index.ts';
import { failureText, networkLabel, networkTile } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { commentList, commentRow } from '../inbox/comment-row.ts';
import { numberText } from '../number-text.ts';
import { isOpen, type PostDetails } from '../post-records.ts';
import { postStatusBadge } from '../post-status.ts';
import { postTime } from '../post-time.ts';
import { postPreview } from '../preview/post-preview.ts';
import { postErrorText } from '../rules/post-text.ts';
import { problemLine } from '../schedule/problems.ts';
import { named, t } from '../words.ts';

const METRICS = ['views', 'likes', 'comments', 'shares'] as const;

export function postSheet(hub: Hub, id: string): OpenDialog {
  const { ctx, leave } = partOf(hub.ctx);
  const begin = ctx.newest();
  let details: PostDetails | undefined;
  let trouble = '';
  let note = '';

  const body = h('.ns-stack', loadingNote());
  const comments = h('ul.hub-comments');
  const showComments = commentList(
    comments,
    hub.zone,
    (comment) => commentRow(ctx, hub, comment, { onChanged: load }).nodes,
  );
  const foot = h('.hub-post-acts');
  const sheet = ctx.sheet({ title: t('post.title'), over: hub.over, body, actions: foot });

  async function load() {
    const isWanted = begin();
    try {
      const answer = await hub.calls.post(id);
      if (!isWanted()) return;
      details = answer;
      trouble = '';
      if (answer.slot.status === 'failed' && note === t('post.retried')) note = ''; // the new try has failed, too
    } catch (failure) {
      if (!isWanted()) return;
      const isGone = readFailure(failure).status === 404;
      trouble = isGone ? t('post.notFound') : failureText(failure, t('genericError'));
    }
    paint();
  }

  /** The preview of what "Try again" would publish: the item's content as it is now. */
  let preview: ReturnType<typeof postPreview> | undefined;
  function goesOut({ slot: { platform, account, format }, item }: PostDetails) {
    const of = { item, network: platform, account, format };
    if (preview) preview.update(of);
    else preview = postPreview(ctx, hub.calls, of);
    return preview.node;
  }
  async function isAsSeen() {
    let now = details!;
    const placeOf = ({ slot: { status, platform, account, format } }: PostDetails) =>
      [status, platform, account, format].join();
    const isSamePost = isAsShown(body, {
      seen: placeOf(now),
      read: async () => placeOf((now = await hub.calls.post(id))),
      show() {
        details = now;
        paint();
      },
    });
    return (await Promise.all([isSamePost, preview?.isStillSo()])).every((isSame) => isSame !== false);
  }

  async function retry() {
    try {
      if (!(await isAsSeen())) return hub.ctx.toast(tOfWindow('seen_changed'), 'error');
      await hub.calls.retryPost(id, details?.attempts ?? []);
      note = t('post.retried');
      await load();
      hub.postsChanged();
    } catch (failure) {
      note = failureText(failure, t('genericError'));
    }
    paint();
  }
  async function remove() {
    try {
      await hub.calls.removePost(id);
    } catch (failure) {
      note = failureText(failure, t('genericError'));
      return paint();
    }
    sheet.close();
    hub.postsChanged(t('post.removed'));
  }
  function change() {
    const { slot } = details!;
    sheet.close();
    hub.openSheet('schedule', { slot });
  }

  function paint() {
    if (ctx.signal.aborted) return;
    const error = trouble && h('p.failure', { role: 'alert' }, trouble);
    if (!details || !hub.isZoneKnown()) {
      const again = trouble !== t('post.notFound') && busyButton('ghost', t('request_retry'), load);
      return void fill(body, trouble ? [error, again] : loadingNote());
    }
    const { slot, title } = details;
    fill(sheet.heading, h('bdi', title || slot.title || t('post.title')));
    showComments(details.comments);
    // the list of comments isn't redrawn with the rest, because it may hold half-written answers
    repaint(body, () => [error, facts(details!), slot.status === 'published' && commentPart(details!)]);
    repaint(foot, () => acts(details!));
  }

  function facts({ slot, item, metrics, problems, attempts, mayRetry }: PostDetails): Child {
    const { platform, format, status, published, at } = slot;
    const zone = hub.zone();
    const isOut = status === 'published';
    const hasNumbers = METRICS.some((name) => metrics[name] !== null);
    return [
      h(
        '.hub-post',
        networkTile(platform, { size: 28, title: '' }),
        h(
          'span.meta',
          h(
            'span.name',
            networkLabel(platform),
            format && format !== 'post' && ` · ${named('formats', format)}`,
          ),
          h(
            'span.sub',
            isOut
              ? t('post.publishedAt', { t: postTime(published || at, zone) })
              : t('post.scheduledFor', { t: postTime(at, zone) }),
          ),
        ),
        postStatusBadge(status),
      ),
      note && h('p', { role: 'status' }, note),
      isOut &&
        (hasNumbers
          ? h(
              'dl.hub-numbers',
              METRICS.map((name) =>
                h('div', h('dt', t(`post.metrics.${name}`)), h('dd', numberText(metrics[name]))),
              ),
            )
          : h('p.ns-faint', t('post.noMetrics'))),
      status === 'failed' &&
        slot.error &&
        h('section', h('h3', t('post.whatHappened')), h('p', postErrorText(slot.error))),
      !isOut &&
        problems.length > 0 &&
        h(
          'ul.hub-problem-list',
          problems.map((problem) => problemLine(problem)),
        ),
      status !== 'planned' &&
        attempts.length > 0 &&
        h(
          'section',
          h('h3', t('post.attempts')),
          h(
            'ol.hub-attempts',
            attempts.map(({ at: when, outcome, error }, index) =>
              h(
                'li',
                h('span.ns-faint', postTime(when, zone)),
                badge(
                  named('post.outcome', outcome, t('post.attempt', { n: index + 1 })),
                  outcome === 'published' ? 'ok' : outcome === 'failed' ? 'bad' : '',
                ),
                error && h('span', postErrorText(error)),
              ),
            ),
          ),
        ),
      status === 'failed' && mayRetry && item && goesOut(details!),
    ];
  }

  const commentPart = ({ comments: all }: PostDetails) =>
    h(
      'section',
      h('h3', t('post.comments'), all.length > 0 && ` · ${all.length}`),
      all.length ? comments : h('p.ns-faint', t('post.noComments')),
    );

  function acts({ slot, item, mayRetry }: PostDetails): Child {
    const { status, address } = slot;
    const isFailed = status === 'failed';
    return [
      item &&
        button('', t('openContent'), () => {
          sheet.close();
          hub.openItem(item);
        }),
      isOpen(slot) && busyButton('', t('post.remove'), remove),
      isFailed && button('', t('post.edit'), change),
      status === 'published' && address && button('primary', t('post.live'), () => openAddress(address)),
      isFailed && mayRetry && busyButton('primary', t('request_retry'), retry),
      status === 'planned' && button('primary', t('post.edit'), change),
    ];
  }

  // a link may open this sheet before the hub's time zone is known
  const zoneNow = () => [hub.isZoneKnown(), hub.zone()];
  const whenOtherZone = whenDifferent(zoneNow());
  ctx.onLeave(hub.onChange(() => whenOtherZone(zoneNow(), paint)));
  void sheet.closed.then(leave);
  ctx.whenOutdated(load);
  void load();
  return sheet;
}
