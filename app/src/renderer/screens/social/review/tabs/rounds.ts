// The history of the reviewed content (item): a round for each version, the latest first.
import { button } from '../../../../shared/element.ts';
import { whenDifferent } from '../../../../shared/when-different.ts';
import { joined } from '../../../../words/figures.ts';
import { inOwnDirection } from '../../../../words/isolate.ts';
import { liveRows } from '../../../../shared/rows-by-id.ts';
import { badge, fill, h } from '../../../host/index.ts';
import { ownTime } from '../../post-time.ts';
import type { Round } from '../../records.ts';
import { named, t } from '../../words.ts';
import type { OpenTab } from './tab.ts';

export const roundsTab: OpenTab = (_, review) => {
  const holder = h('p');
  const none = h('p.muted', t('rounds.none'));
  const list = h('ol.panel-rows');
  const rows = liveRows<Round>(list, ({ id }) => {
    const facts = h('.set-text');
    const watch = button('ghost tiny-btn', t('rounds.show'), () => review.showVersion(id));
    const when = whenDifferent();
    return {
      row: h('li.panel-row', facts, h('.panel-row-actions', watch)),
      update(round) {
        when(round, () => fill(facts, describe(round)));
      },
    };
  });

  function update() {
    const { item, rounds } = review.state.detail!;
    holder.textContent = t('rounds.holderNow', { h: named('rounds.holders', item.holder, '') });
    rows.show(rounds.toReversed());
    none.hidden = rounds.length > 0;
  }
  update();
  return { node: h('.ns-stack', holder, none, list), update };
};

function describe({ number, source, created, note, fixed, comments, open, isApproved }: Round) {
  const own = comments > 0 && t('rounds.comments', { n: comments });
  const time = ownTime(created);
  return [
    h(
      '.panel-row-title.ns-row',
      h('span', { 'data-row-name': '' }, t('version', { n: number })),
      isApproved && badge(t('rounds.approved'), 'ok'),
    ),
    h('.panel-row-line', joined(named('rounds.by', source, ''), time && inOwnDirection(time))),
    note && h('.panel-row-line', { dir: 'auto' }, note),
    h(
      '.panel-row-line',
      joined(fixed > 0 && t('rounds.fixed', { n: fixed }), own, open > 0 && t('rounds.open', { n: open })),
    ),
  ];
}
