// The review of one piece of content (item): its versions with their comments, and tabs for everything else.
import './review.css';
import { busyButton } from '../../../controls/busy-button.ts';
import { isAsShown } from '../../../controls/as-shown.ts';
import { t as tOfWindow } from '../../../words/lookup.ts';
import { backButton } from '../../../controls/back-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { tabBar } from '../../../controls/tabs.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { copyText } from '../../../shared/copy-text.ts';
import { badge, fill, h, partOf, repaint, setText, type ScreenContext } from '../../host/index.ts';
import { businessDot, icon } from '../../kits/social/index.ts';
import type { Hub, HubView } from '../hub.ts';
import { named, t } from '../words.ts';
import type { ItemDetail } from '../records.ts';
import { claudeRequest, derive } from './derive.ts';
import { openReview, type Review, type TabName } from './model.ts';
import { reviewPlayer } from './player.ts';
import { brainTab } from './tabs/brain.ts';
import { chatTab } from './tabs/chat.ts';
import { commentsTab } from './tabs/comments.ts';
import { copyTab } from './tabs/copy.ts';
import { detailsTab } from './tabs/details.ts';
import { postsTab } from './tabs/posts.ts';
import { previewTab } from './tabs/preview.ts';
import { roundsTab } from './tabs/rounds.ts';
import type { OpenTab, ReviewTab } from './tabs/tab.ts';
import { textCard } from './text-card.ts';

/** The tabs in the order in which they are shown. */
const tabs: Record<TabName, OpenTab> = {
  comments: commentsTab,
  posts: postsTab,
  preview: previewTab,
  rounds: roundsTab,
  brain: brainTab,
  chat: chatTab,
  copy: copyTab,
  details: detailsTab,
};
const isTab = (name: string | undefined): name is TabName => !!name && Object.hasOwn(tabs, name);

export function reviewView(
  ctx: ScreenContext,
  hub: Hub,
  id: string,
  firstTab?: string,
): HubView & { openTab(tab: string): void } {
  let wantedTab = isTab(firstTab) ? firstTab : 'comments';
  let { turn } = hub.state;
  let layout: ReturnType<typeof reviewLayout> | undefined;
  const node = h('.review', loadingNote());
  const review = openReview(ctx, hub, id, draw);

  function draw() {
    if (!review.state.detail) {
      const back = button('ghost', t('title'), () => hub.go({}));
      return void fill(node, h('.fail-note', h('p.empty', { role: 'alert' }, review.state.trouble), back));
    }
    if (!layout) {
      layout = reviewLayout(review, wantedTab);
      fill(node, layout.nodes);
    }
    layout.update();
  }

  void review.load();
  return {
    node,
    refresh: review.load,
    update() {
      layout?.update();
      if (turn === hub.state.turn) return;
      turn = hub.state.turn; // one of the item's posts may have changed
      void review.load();
    },
    openTab(tab) {
      if (!isTab(tab)) return;
      wantedTab = tab;
      layout?.openTab(tab);
    },
  };
}

const tabName = (id: TabName) => named('review.tabs', id, t('review_slots.title'));

function reviewLayout(review: Review, firstTab: TabName) {
  const { ctx, state } = review;
  const bar = reviewBar(review);
  const arrival = h('.old-note.review-arrival', { role: 'status', hidden: true });
  const whenArrived = whenDifferent();
  const isText = state.detail!.item.kind === 'text';
  const player = isText ? undefined : reviewPlayer(review);
  const text = isText ? textCard(review, () => openTab('copy')) : undefined;

  let open: { name: TabName; tab: ReviewTab; leave(): void } | undefined;
  const counts = { comments: h('span'), posts: h('span') };
  const strip = tabBar(
    (Object.keys(tabs) as TabName[]).map((id) => ({
      id,
      label: h('span', tabName(id), id in counts && counts[id as keyof typeof counts]),
    })),
    ({ id }) => showTab(id),
  );
  const panel = h('.review-panel', { role: 'tabpanel' });

  function showTab(name: TabName) {
    if (open?.name === name) return;
    open?.leave();
    const part = partOf(ctx);
    const ways = { pick: player?.pick ?? (() => {}), openTab };
    open = { name, tab: tabs[name](part.ctx, review, ways), leave: part.leave };
    fill(panel, open.tab.node);
  }
  const openTab = (name: TabName) => strip.select(name);

  function update() {
    const { openCount } = review.derived();
    bar.update();
    whenArrived(state.arrived, () => {
      const { arrived } = state;
      arrival.hidden = !arrived;
      fill(
        arrival,
        arrived && [
          iconEl('video', 16),
          h('p', t('review.newVersionArrived', { n: arrived.number })),
          button('', t('review.showIt'), () => review.showVersion(arrived.id)),
        ],
      );
    });
    player?.update();
    text?.update();
    const { length } = state.detail!.posts;
    counts.comments.textContent = openCount ? ` · ${t('review.openCount', { n: openCount })}` : '';
    counts.posts.textContent = length ? ` · ${length}` : '';
    open?.tab.update?.();
  }

  strip.select(firstTab);
  const side = h('.review-side', strip.node, panel);
  const stage = player?.node ?? text?.node;
  return { nodes: [bar.node, arrival, h('.review-sides', stage, side)], update, openTab };
}

function reviewBar(review: Review) {
  const { hub, state, id } = review;
  const title = h('h2', { dir: 'auto' });
  const facts = h('.ns-row.ns-faint');
  const versions = h('.segmented', { role: 'group', ariaLabel: t('versions') });
  const acts = h('.ns-row');
  const node = h(
    'header.review-bar',
    backButton(t('title'), () => hub.go({})),
    h('.review-title', title, facts),
    h('.ns-row.review-acts', versions, acts),
  );
  const whenOther = whenDifferent();
  const whenOtherVersions = whenDifferent();

  async function sendToClaude() {
    const { version } = review.derived();
    if (!version) return;
    const isCopied = await copyText(claudeRequest(state.detail!, version));
    hub.ctx.toast(t(isCopied ? 'review.copiedForClaude' : 'genericError'), isCopied ? 'ok' : 'error');
  }
  const approve = async (version?: string) =>
    version || (await isTextAsSeen())
      ? review.change(() => hub.calls.approve(id, version))
      : hub.ctx.toast(tOfWindow('seen_changed'), 'error');
  /** Whether the text is still as shown: unlike a version of the file, it may have been edited since. */
  function isTextAsSeen() {
    let now = state.detail!;
    function textIn(detail: ItemDetail) {
      const { hook = '', caption = '' } = derive(detail, review.chosen).defaultCopy ?? {};
      return { hook, caption };
    }
    return isAsShown(node.parentElement!, {
      seen: textIn(now),
      read: async () => textIn((now = await hub.calls.item(id))),
      show() {
        state.detail = now;
        review.draw();
      },
    });
  }

  function update() {
    const { item } = state.detail!;
    const { version, ready, isApprovedHere, textIsApproved } = review.derived();
    const { label, color } = hub.businessOf(item.business);
    setText(title, item.title);
    whenOther([label, color, item.stage, item.kind, version?.id, isApprovedHere, textIsApproved], () => {
      fill(facts, h('span', businessDot(color), ' ', h('bdi', label)), badge(named('stageOne', item.stage)));
      repaint(acts, () => {
        const isPlannable = isApprovedHere || textIsApproved || item.stage === 'scheduled';
        const plan =
          isPlannable &&
          button(isApprovedHere || textIsApproved ? 'primary' : '', undefined, () =>
            hub.openSheet('schedule', { item: id }),
          );
        if (plan) plan.append(icon('calendar', 15), t('sched.schedule'));
        if (item.kind === 'text')
          return [!textIsApproved && busyButton('primary', t('text.approve'), () => approve()), plan];
        const send = busyButton('', '', sendToClaude);
        send.append(iconEl('send', 15), t('review.sendToClaude'));
        send.disabled = !version;
        const n = version?.number;
        return [
          send,
          version &&
            (isApprovedHere
              ? h('span.review-approved', iconEl('check', 15), t('review.approved', { n }))
              : busyButton('primary', t('review.approve', { n }), () => approve(version.id))),
          plan,
        ];
      });
    });
    whenOtherVersions([ready.map(({ number }) => number), version?.id], () =>
      repaint(versions, () =>
        ready.map((one) =>
          h(
            'button',
            {
              type: 'button',
              ariaPressed: String(one === version),
              onclick: () => review.showVersion(one.id),
            },
            t('version', { n: one.number }),
          ),
        ),
      ),
    );
    versions.hidden = !ready.length;
  }
  return { node, update };
}
