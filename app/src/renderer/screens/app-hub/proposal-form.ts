// The form for a proposal to somebody else's tender. Only the price is checked here; the platform checks the rest.
import { route } from '../../../shared/platform-path.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { whileLocked } from '../../controls/locked-form.ts';
import { keepFields, type KeptFields } from '../../controls/kept-fields.ts';
import { fill, h } from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import type { Hub } from './hub.ts';
import { amountBox, sayWrongAmount } from './parts.ts';
import { amountOf } from './tenders.ts';
import { t } from './words.ts';

export function proposalForm(hub: Hub, tenderId: string, onSent: () => void): HTMLElement {
  const { ctx, routes } = hub;
  const title = h('input', { dir: 'auto', placeholder: t('acc_hub_p_title_ph') });
  const description = h('textarea', { dir: 'auto', rows: 4, placeholder: t('acc_hub_p_desc_ph') });
  const price = amountBox();
  const type = h(
    'select',
    new Option(t('acc_hub_p_human'), 'user'),
    new Option(t('acc_hub_p_agent'), 'agent'),
  );
  const app = appChoice(hub, () => kept?.mergeRecord());
  const demo = h('input', { type: 'url', dir: 'ltr', placeholder: 'https://' });
  const line = statusLine();
  let kept: KeptFields | undefined;

  async function send() {
    const amount = amountOf(price.value);
    if (amount === undefined) {
      sayWrongAmount(line, price);
      return false;
    }
    status(line);
    try {
      await routes.propose({
        tender_id: tenderId,
        title: title.value,
        description: description.value,
        price: amount,
        app_id: app.value || null,
        demo_url: demo.value,
        proposer_type: type.value,
      });
    } catch (failure) {
      if (title.checkVisibility()) status(line, failure);
      else ctx.toastFailure(failure);
      return false;
    }
    ctx.toast(t('acc_hub_p_sent'), 'ok');
    onSent();
    return true;
  }

  const node: HTMLElement = h(
    '.ns-card.ns-stack',
    h('h3', t('acc_hub_p_heading')),
    field(t('title'), title),
    field(t('description'), description),
    h('.app-hub-pair', field(t('acc_hub_p_price'), price), field(t('acc_hub_p_type'), type)),
    h('.app-hub-pair', field(t('acc_hub_p_link'), app), field(t('acc_hub_p_demo'), demo)),
    h(
      '.ns-row',
      busyButton('primary', t('acc_hub_p_submit'), () => whileLocked(node, () => kept!.save(send))),
      line,
    ),
  );
  const fields = { title, description, price, type, app, demo };
  kept = keepFields(node, {
    ...ctx.copyOf('proposal for', tenderId, route`/api/apphub/tenders/${tenderId}`),
    isRecord: false,
    fields,
  });
  return node;
}

function appChoice({ ctx, routes }: Hub, offered: () => unknown) {
  const none = new Option(t('acc_hub_p_no_app'), '');
  const choice = h('select', none);
  function paint(apps: { id: string; name: string }[]) {
    const chosen = choice.value;
    fill(
      choice,
      none,
      apps.map(({ id, name }) => new Option(name, id)),
    );
    choice.value = apps.some(({ id }) => id === chosen) ? chosen : '';
    offered();
  }
  ctx.cached('apps', routes.myApps, paint).catch(() => {}); // ignore a failure: naming an app is optional
  return choice;
}
