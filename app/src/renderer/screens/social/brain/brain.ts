// What the content agent has learned of the owner's taste, as rules that the owner accepts, rewords and retires.
import { whenDifferent } from '../../../shared/when-different.ts';
import { badge, h, loadedView, type ScreenContext } from '../../host/index.ts';
import type { Hub, HubView } from '../hub.ts';
import type { Brain } from '../records.ts';
import { t } from '../words.ts';
import { addRule } from './add-rule.ts';
import { splitByStatus } from './rule-groups.ts';
import { ruleRows, rulesList } from './rules-list.ts';
import { stylesCard } from './styles.ts';

export function brainView(ctx: ScreenContext, hub: Hub): HubView {
  const business = hub.filter.businesses.length === 1 ? hub.filter.businesses[0]! : '';
  let parts: ReturnType<typeof build> | undefined;

  /** Builds the view. Called only once, so that a rule being edited stays as it is when the rules are read again. */
  function build() {
    let brain: Brain;
    const options = { saved: () => view.reload(), openItem: hub.openItem };
    const rows = ruleRows(ctx, hub, options);
    const proposals = rulesList(hub, rows);
    const rules = rulesList(hub, rows);
    const form = addRule(hub, business, options.saved);
    const styles = stylesCard(hub, business, options.saved);

    const learning = h('span', { role: 'status' });
    const proposed = h(
      'section.ns-card.ns-stack',
      h('h2', t('brain.proposedTitle')),
      h('p.ns-faint', t('brain.proposedHint')),
      proposals.node,
    );
    const none = h('p.empty', t('brain.empty'));
    const withRetired = h('input', { type: 'checkbox', onchange: draw, 'data-passing': '' });
    const retiredCount = h('span');
    const retired = h('label.ns-row', withRetired, retiredCount);
    const intro = h('.ns-stack', h('h2', t('brain.title')), h('p.muted', t('brain.intro')), learning);
    const node = h(
      '.hub-sides',
      h('.ns-stack.hub-main-side', intro, proposed, none, rules.node, retired),
      h('.ns-stack', form.node, styles.node),
    );

    function draw() {
      const by = splitByStatus(brain.rules);
      const shown = withRetired.checked ? [...by.active, ...by.retired] : by.active;
      learning.replaceChildren(
        ...(brain.learning > 0 ? [badge(t('brain.learning', { n: brain.learning }), 'accent')] : []),
      );
      proposed.hidden = !by.proposed.length;
      proposals.show(by.proposed, brain.styles);
      rules.show(shown, brain.styles);
      rows.keep([...by.proposed, ...shown]);
      none.hidden = shown.length + by.proposed.length > 0;
      retired.hidden = !by.retired.length;
      retiredCount.textContent = `${t('brain.showRetired')} (${by.retired.length})`;
      form.update(brain.styles);
      styles.update(brain.styles);
    }
    return {
      node,
      show(next: Brain) {
        brain = next;
        draw();
      },
    };
  }

  const view = loadedView(ctx, {
    load: () => hub.calls.brain(hub.filter.businesses),
    paint(brain) {
      parts ??= build();
      parts.show(brain);
      return parts.node;
    },
    failed: t('loadError'),
  });
  const whenOtherNames = whenDifferent(hub.businessNames());
  return {
    node: view.node,
    refresh: view.reload,
    update: () => whenOtherNames(hub.businessNames(), () => view.repaint()),
  };
}
