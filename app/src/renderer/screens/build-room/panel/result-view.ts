// The content of a result's tab: the result itself if it can be shown here, otherwise a button that opens it.
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h } from '../../host/index.ts';
import { button, icon, openInAppBuilder } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { statusWord } from '../model/event-words.ts';
import { buildOf, kindWord, revisionOf, type Build, type Result } from '../model/result.ts';
import { buildKind } from '../model/work-cards.ts';
import type { Room } from '../room.ts';
import { openOutside, type RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { mediaView } from './media-view.ts';

export interface ResultView {
  node: HTMLElement;
  /** Runs when the conversation's work has changed. */
  paint?(): void;
  leave?(): void;
}

export function resultView(
  room: Room,
  conversation: Conversation,
  actions: RoomActions,
  result: Result,
): ResultView {
  const { ctx } = room;
  if (['image', 'video', 'audio'].includes(result.kind)) return mediaView(ctx, result, actions);
  if (['product', 'campaign_draft'].includes(result.kind)) return productView(room, conversation, result);
  const open = button(t('open'), () => openOutside(ctx, result), { kind: 'primary', icon: 'external' });
  return {
    node: h('.wr-panel-page.wr-product', h('p', t('cr_wr_external')), h('bdi.ns-faint', result.url), open),
  };
}

/** An app or a page of the platform: the progress of its build, then buttons that open it. */
function productView({ ctx, results, routes }: Room, { state }: Conversation, result: Result): ResultView {
  const node = h('.wr-panel-page.wr-product');
  const onChange = whenDifferent();
  const made = () => state.cards.map(results.of);
  const isWanted = ctx.newest();
  let phase: Build['state'] | undefined;
  let pages: number | undefined;
  /** Whether the app already had pages before the running build. */
  let hadPages: boolean | undefined;
  /** The build that the owner has seen; later ones are announced. Undefined while an app's first build is running. */
  let seenRevision: string | undefined = revisionOf(result, made());

  async function countPages() {
    if (!result.appId) return;
    const isLatest = isWanted();
    const count = await routes.countPages(result.appId).catch(() => pages); // if this fails, keep the known count
    if (!isLatest()) return;
    pages = count;
    if (phase === 'running') hadPages ??= count === undefined ? undefined : count > 0;
    draw();
  }

  function paint() {
    const build = buildOf(result, made());
    if (build?.state !== phase) {
      phase = build?.state;
      if (phase !== 'running') hadPages = undefined;
      if (phase) void countPages();
    }
    draw();
  }

  function draw() {
    const all = made();
    const build = buildOf(result, all);
    const revision = revisionOf(result, all);
    const isEmpty = build?.state === 'failed' && pages === 0;
    const isFirstBuild = build?.state === 'running' && !hadPages;
    if (isFirstBuild) seenRevision = undefined;
    else seenRevision ??= revision;
    onChange([build, revision, seenRevision, isEmpty, isFirstBuild], () => {
      if (build && (isEmpty || isFirstBuild)) fill(node, isEmpty ? failedCard(build) : sketch(build));
      else fill(node, productCard(build, revision));
    });
  }

  function productCard(build: Build | undefined, revision: string) {
    const isNewer = !!revision && revision !== seenRevision;
    const { page } = result;
    const own = result.kind === 'campaign_draft' ? t('open') : t('cr_st_preview_window');
    return [
      h('.wr-mark', icon(result.kind === 'campaign_draft' ? 'mail' : 'grid', 28)),
      h('h3', { dir: 'auto' }, result.title || kindWord(result.kind)),
      h('p.muted', { role: 'status' }, lineOf(build, isNewer)),
      h('bdi.ns-faint', { dir: 'ltr' }, result.path || result.url),
      h(
        '.ns-row',
        button(page ? `${t('open')}: ${t(page.title)}` : own, () => openOutside(ctx, result), {
          kind: 'primary',
          icon: 'external',
        }),
        result.appId &&
          button(t('studio_title'), () => openInAppBuilder(ctx, result.appId ?? ''), { kind: 'plain' }),
        isNewer && button(t('cr_wr_refresh_preview'), () => acknowledge(revision), { kind: 'plain' }),
      ),
    ];
  }

  function acknowledge(revision: string) {
    seenRevision = revision;
    draw();
  }

  paint();
  return { node, paint, leave: () => void isWanted() };
}

function lineOf(build: Build | undefined, isNewer: boolean) {
  if (build?.state === 'running') return `${t('cr_wr_updating')}${build.detail ? ` · ${build.detail}` : '…'}`;
  if (build?.state === 'troubled' || build?.state === 'failed')
    return [statusWord(build.status), build.detail].filter(Boolean).join(' · ');
  return isNewer ? t('cr_wr_preview_updated') : '';
}

const failedCard = ({ detail }: Build) => [
  h('h3', t('cr_wr_build_failed')),
  detail && h('p', { dir: 'auto' }, detail),
  h('p.ns-faint', t('cr_wr_build_failed_note')),
];

function sketch({ capabilityId, detail, progress }: Build) {
  const isKnown = progress > 0 && progress < 100;
  return [
    h('.wr-sketch', { ariaHidden: 'true' }, h('i'), h('i'), h('i'), h('i')),
    h('h3', t(`cr_wr_build_${buildKind(capabilityId)}`)),
    h('p', { dir: 'auto', role: 'status' }, detail || t('cr_wr_build_starting')),
    h('progress', { ariaLabel: t('cr_wr_task_progress'), max: 100, value: isKnown ? progress : undefined }),
    h('p.ns-faint', t('cr_wr_build_note')),
  ];
}
