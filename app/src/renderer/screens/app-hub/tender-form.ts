// The form for a new tender. Only its button posts it, not the Enter key, because everybody sees a tender.
import { busyButton } from '../../controls/busy-button.ts';
import { whileLocked } from '../../controls/locked-form.ts';
import { keepFields } from '../../controls/kept-fields.ts';
import { iconButton } from '../../controls/icon-button.ts';
import { button } from '../../shared/element.ts';
import { onEnter } from '../../shared/keys.ts';
import { fill, h } from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import type { Hub } from './hub.ts';
import { amountBox, sayWrongAmount, tag } from './parts.ts';
import { amountOf } from './tenders.ts';
import { t } from './words.ts';

export function tenderForm({ ctx, routes, changed, goTo }: Hub): HTMLElement {
  const title = h('input', { dir: 'auto', placeholder: t('acc_hub_f_title_ph'), oninput: paintButton });
  const description = h('textarea', { dir: 'auto', rows: 5, placeholder: t('acc_hub_f_desc_ph') });
  const features = featureList();
  const budget = amountBox();
  const deadline = h('input', { type: 'date' });
  const postButton = busyButton('primary', t('acc_hub_post'), () => whileLocked(node, () => kept.save(post)));
  const line = statusLine();

  function paintButton() {
    postButton.disabled = !title.value.trim();
  }

  async function post() {
    const amount = amountOf(budget.value);
    if (amount === undefined) {
      sayWrongAmount(line, budget);
      return false;
    }
    let isPosted = false;
    status(line);
    features.takeTyped();
    try {
      await routes.post({
        title: title.value,
        description: description.value,
        features: features.get(),
        budget: amount,
        deadline: deadline.value || null,
      });
      isPosted = true;
      title.value = description.value = deadline.value = '';
      budget.value = '0';
      features.clear();
      ctx.toast(t('acc_hub_created'), 'ok');
      changed();
      goTo('mine');
    } catch (failure) {
      if (postButton.checkVisibility()) status(line, failure);
      else ctx.toastFailure(failure);
    }
    paintButton();
    return isPosted;
  }

  paintButton();
  const node = h(
    '.ns-stack.app-hub-form',
    h('div', h('h2', t('acc_hub_create_title')), h('p.muted', t('acc_hub_create_sub'))),
    field(t('title'), title),
    field(t('description'), description),
    features.node,
    h('.app-hub-pair', field(t('acc_hub_f_budget'), budget), field(t('acc_hub_f_deadline'), deadline)),
    h('p.ns-faint', t('acc_hub_info')),
    h('.ns-row', postButton, line),
  );
  const kept = keepFields(node, {
    ...ctx.copyOf('tender'),
    fields: { title, description, features, feature: features.box, budget, deadline },
  });
  return node;
}

function featureList() {
  let features: string[] = [];
  const box = h('input', { dir: 'auto', placeholder: t('acc_hub_f_feature_ph'), onkeydown: onEnter(add) });
  const chips = h('.app-hub-tags');

  function add() {
    takeTyped();
    box.focus();
  }

  function takeTyped() {
    const feature = box.value.trim();
    box.value = '';
    if (!feature) return;
    features = [...features, feature];
    chips.append(chipOf(feature));
    chips.dispatchEvent(new Event('change', { bubbles: true }));
  }

  function chipOf(feature: string) {
    const chip = tag(
      feature,
      iconButton('close', () => `${t('delete')}: ${feature}`, remove, 12),
    );
    function remove() {
      features = features.toSpliced(features.indexOf(feature), 1);
      chip.remove();
      box.focus();
    }
    return chip;
  }

  function set(next: string[]) {
    features = next;
    fill(chips, features.map(chipOf));
  }

  return {
    box,
    get: () => features,
    set,
    node: h(
      '.ns-stack',
      h('.app-hub-adding', field(t('acc_hub_f_features'), box), button('', t('add'), add)),
      chips,
    ),
    takeTyped,
    clear() {
      box.value = '';
      set([]);
    },
  };
}
