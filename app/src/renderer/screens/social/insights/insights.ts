// What the best posts have in common, with buttons that lead from them to new ideas.
import { busyButton } from '../../../controls/busy-button.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { firstRows, rowsAnew } from '../../../shared/long-list.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { copyText } from '../../../shared/copy-text.ts';
import { h, loadedView, type ScreenContext } from '../../host/index.ts';
import { businessDot, networkLabel, networkTile } from '../../kits/social/index.ts';
import type { Hub, HubView } from '../hub.ts';
import { itemLink } from '../item-link.ts';
import { numberText } from '../number-text.ts';
import type { InsightGroup } from '../records.ts';
import { named, t, type HubWord } from '../words.ts';

const ENOUGH_POSTS = 5;

export function insightsView(ctx: ScreenContext, hub: Hub): HubView {
  const ask = busyButton('', '', async () => {
    const isCopied = await copyText(t('insights.claudePrompt'));
    ctx.toast(t(isCopied ? 'insights.copied' : 'genericError'), isCopied ? 'ok' : 'error');
  });
  ask.append(iconEl('copy', 15), t('insights.askClaude'));

  const cards = rowsAnew<InsightGroup>(
    () => h('.hub-insights'),
    (group) => card(hub, group),
    firstRows(6),
  );
  const view = loadedView(ctx, {
    load: () => hub.calls.insights(hub.filter, hub.zone()),
    paint: (groups) => (groups.length ? cards(groups) : h('p.empty', t('insights.empty'))),
    failed: t('genericError'),
  });
  const head = h('.ns-row', h('h2.ns-grow', t('insights.title')), ask);
  const whenOtherZone = whenDifferent(hub.zone());
  const whenOtherNames = whenDifferent(hub.businessNames());
  return {
    node: h('.ns-stack', head, view.node),
    refresh: view.reload,
    update() {
      whenOtherNames(hub.businessNames(), () => view.repaint());
      whenOtherZone(hub.zone(), view.reload); // the times of day, such as "morning", depend on the zone
    },
  };
}

type Best = InsightGroup['bestWindow'];

function card(hub: Hub, group: InsightGroup) {
  const { business, platform, posts, isMissing, top, bottom } = group;
  const { label, color } = hub.businessOf(business);
  return h(
    'section.ns-card.ns-stack',
    h(
      '.hub-row',
      networkTile(platform, { size: 28 }),
      h(
        '.hub-lines',
        h('h3', businessDot(color), ' ', h('bdi', label), ` · ${networkLabel(platform)}`),
        h('span.ns-faint', t('insights.posts', { n: posts })),
      ),
    ),
    isMissing && h('p.muted', t('insights.missing', { n: Math.max(1, ENOUGH_POSTS - posts) })),
    extremes(
      'windows',
      ['insights.bestWindow', group.bestWindow],
      ['insights.worstWindow', group.worstWindow],
    ),
    extremes(
      'lengths',
      ['insights.bestLength', group.bestLength],
      ['insights.worstLength', group.worstLength],
    ),
    top.length > 0 && ranking(hub, 'insights.top', top, group),
    bottom.length > 0 && ranking(hub, 'insights.bottom', bottom),
  );
}

function extremes(of: 'windows' | 'lengths', best: [HubWord, Best], worst: [HubWord, Best]) {
  const line = ([word, found]: [HubWord, Best], tone: string) =>
    h(
      'div',
      h('dt', t(word)),
      found &&
        h(
          'dd',
          h('b', { class: tone }, named(`insights.${of}`, found.name)),
          h('span.ns-faint', t('insights.inWindow', { n: found.posts, v: numberText(found.score) })),
        ),
    );
  return best[1] && h('dl.hub-extremes', line(best, 'good'), line(worst, 'bad'));
}

/**
 * A list of the best or the worst posts of a business on one network. If the business and the network are given as
 * `group`, each post has a button for a similar idea there.
 */
function ranking(hub: Hub, word: HubWord, posts: InsightGroup['top'], group?: InsightGroup) {
  const inspire = ({ title }: (typeof posts)[number], { business, platform }: InsightGroup) =>
    iconButton(
      'sparkle',
      () => t('insights.inspired'),
      () => hub.openSheet('idea', { title, business, platforms: [platform] }),
    );
  return h(
    'div',
    h('h4', t(word)),
    h(
      'ol.hub-ranking',
      posts.map((post) =>
        h(
          'li',
          itemLink(hub, post.item, post.title),
          h('span.hub-number', numberText(post.score)),
          group && inspire(post, group),
        ),
      ),
    ),
  );
}
