// Where a rule of the content agent came from, and what has confirmed or contradicted the rule since.
import { button } from '../../../shared/element.ts';
import { h } from '../../host/index.ts';
import { formatSeconds } from '../../kits/social/index.ts';
import { ownTime } from '../post-time.ts';
import type { Evidence } from '../records.ts';
import { named, t } from '../words.ts';

export const evidenceList = (all: readonly Evidence[], openItem: (id: string) => unknown) =>
  all.length
    ? h(
        'ol.rule-history',
        all.map((one) => entry(one, openItem)),
      )
    : h('p.muted', t('brain.noHistory'));

function entry(one: Evidence, openItem: (id: string) => unknown) {
  const { effect, source, created, item, title, version, seconds, excerpt } = one;
  return h(
    'li',
    h(
      '.ns-row',
      h('b', named('brain.effects', effect)),
      h('span', named('brain.sources', source)),
      h('span.ns-faint', ownTime(created)),
    ),
    item &&
      h(
        '.ns-row',
        h('span', t('brain.onVideo', { t: title || t('chat.aVideo'), n: version })),
        seconds !== null && h('span', t('brain.atSecond', { t: formatSeconds(seconds) })),
        button('ghost tiny-btn', t('openContent'), () => openItem(item)),
      ),
    excerpt && h('blockquote', { dir: 'auto', 'data-row-name': '' }, excerpt),
  );
}
