// The content agent's rules that apply to this item, and what the agent has learned from the item.
import { button } from '../../../../shared/element.ts';
import { whenDifferent } from '../../../../shared/when-different.ts';
import { loadingNote } from '../../../../controls/load-notes.ts';
import { fill, h } from '../../../host/index.ts';
import { formatSeconds } from '../../../kits/social/index.ts';
import { labelled } from '../../../../controls/fields.ts';
import { ruleRows, rulesList } from '../../brain/rules-list.ts';
import type { readItemBrain } from '../../records.ts';
import { named, t } from '../../words.ts';
import type { OpenTab } from './tab.ts';

type ItemBrain = ReturnType<typeof readItemBrain>;

export const brainTab: OpenTab = (ctx, review) => {
  const { hub, id, state } = review;
  let brain: ItemBrain | undefined;
  const begin = ctx.newest();
  const whenChanged = whenDifferent();
  const whenOtherStyles = whenDifferent();

  const style = h('select', { onchange: setStyle });
  const none = h('div', loadingNote());
  const rows = ruleRows(ctx, hub, { saved: load, openItem: review.openItem });
  const rules = rulesList(hub, rows);
  const learned = h('div');

  async function setStyle() {
    const wanted = style.value;
    const isSet = await review.change(() => hub.calls.changeItem(id, { style_id: wanted }));
    if (!isSet) style.value = state.detail!.item.style;
  }

  async function load() {
    const isWanted = begin();
    const answer = await hub.calls.itemBrain(id).catch(() => ({ rules: [], learned: [] }));
    if (!isWanted()) return;
    brain = answer;
    draw();
  }

  function draw() {
    if (!brain) return;
    fill(none, !brain.rules.length && h('p.muted', t('brain.noRules')));
    rules.show(brain.rules, state.styles);
    rows.keep(brain.rules);
    fill(
      learned,
      brain.learned.length
        ? h(
            'ul.panel-rows',
            brain.learned.map(({ effect, seconds, body }) =>
              h(
                'li.panel-row',
                h('b', named('brain.effects', effect)),
                seconds !== null && h('span.ns-faint', { dir: 'ltr' }, formatSeconds(seconds)),
                h('span.ns-grow', { dir: 'auto' }, body),
              ),
            ),
          )
        : h('p.muted', t('brain.noneLearned')),
    );
  }

  function update() {
    const { item } = state.detail!;
    const own = state.styles.filter(({ business }) => business === item.business);
    whenOtherStyles([own, item.style], () => {
      fill(
        style,
        h('option', { value: '' }, t('brain.noStyle')),
        own.map(({ id: value, name }) => h('option', { value }, name)),
      );
      style.value = item.style;
      draw();
    });
    whenChanged(item.updated, load);
  }

  update();
  const node = h(
    '.ns-stack',
    labelled(t('brain.itemStyle'), style),
    h('h3', t('brain.forItem')),
    none,
    rules.node,
    h('h3', t('brain.learnedHere')),
    learned,
    button('ghost', t('brain.openBrain'), () => hub.go({ view: 'brain' })),
  );
  return { node, update };
};
