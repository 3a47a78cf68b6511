// The form that creates a webhook. Even while closed, it keeps its input until the webhook was created.
import { busyButton } from '../../controls/busy-button.ts';
import { whileSent } from '../../controls/locked-form.ts';
import { keepFields, type KeptFields } from '../../controls/kept-fields.ts';
import { literal } from '../../controls/panel-parts.ts';
import { button } from '../../shared/element.ts';
import { joined } from '../../words/figures.ts';
import { errorText, fill, h, openOrder, whenSubmitted, type ScreenContext } from '../host/index.ts';
import { field, type Named } from '../kits/account/index.ts';
import { createWebhook, nameOf, type NewWebhook, type WebhookSubscription } from './routes.ts';
import { t } from './words.ts';

const EVENT_HELP = new Map<string, Parameters<typeof t>[0]>([
  ['conversation.created', 'acc_webhooks_ev_conv'],
  ['message.created', 'acc_webhooks_ev_msg'],
  ['message.completed', 'acc_webhooks_ev_done'],
]);

interface Around {
  showSecret(secret: string, webhook: { name: string; of: string }): void;
  reloadList(): unknown;
  listed(): WebhookSubscription[] | undefined;
  loadAgents(): unknown;
  onClose(): void;
}

export function webhookForm(
  ctx: ScreenContext,
  { showSecret, reloadList, listed, loadAgents, onClose }: Around,
) {
  const address = h('input', { type: 'url', dir: 'ltr', placeholder: 'https://example.com/webhooks/agents' });
  const agent = h('select');
  const agentsTrouble = h('.ns-row', { hidden: true });
  const events = h('.acc-checks');
  const description = h('input.webhook-description', { placeholder: t('acc_webhooks_desc_ph') });
  const submit = h('button.primary', { type: 'submit' }, t('acc_webhooks_create'));
  const onsubmit = whenSubmitted(() => whileSent(submit, () => kept!.save(create)));
  const node = h(
    'form.ns-card.ns-stack',
    { noValidate: true, onsubmit },
    h('h2', t('acc_webhooks_new')),
    field(t('acc_webhooks_url'), address),
    field(t('agent'), agent),
    agentsTrouble,
    h(
      '.field',
      { role: 'group', ariaLabel: t('acc_webhooks_events') },
      h('span', t('acc_webhooks_events')),
      events,
      h('span.ns-faint', t('webhooks_events_hint')),
    ),
    field(t('acc_webhooks_desc'), description),
    h('.ns-row.ns-end', button('', t('cancel'), close), submit),
  );

  let kept: KeptFields | undefined;
  const ticked = () => [...events.querySelectorAll<HTMLInputElement>(':checked')].map(({ value }) => value);

  function offerAgents(agents: Named[]) {
    const chosen = agent.value;
    const choices = [{ id: '', name: t('acc_webhooks_agent_all') }, ...agents];
    fill(
      agent,
      choices.map(({ id, name }) => h('option', { value: id, selected: id === chosen }, name)),
    );
    agentsTrouble.hidden = true;
    kept?.mergeRecord();
  }

  function sayAgentsFailed() {
    const why = h('p.acc-status.ns-error.ns-grow', t('webhooks_agents_failed'));
    fill(agentsTrouble, why, busyButton('tiny-btn', t('request_retry'), loadAgents)).hidden = false;
  }

  function offerEvents(types: string[]) {
    const offered = [...events.querySelectorAll('input')].map(({ value }) => value);
    if (String(offered) === String(types)) return; // keep unchanged boxes: one may have the focus
    const before = ticked();
    const rows = types.map((type) => {
      const help = EVENT_HELP.get(type);
      const box = h('input', { type: 'checkbox', value: type, checked: before.includes(type) });
      return h(
        'label.list-row',
        box,
        h('span.ns-row.webhook-event', literal(type), help && h('span.ns-faint', t(help))),
      );
    });
    fill(events, rows);
    kept?.mergeRecord();
  }

  function toggle() {
    if (!node.hidden) return close();
    node.hidden = false;
    address.focus();
  }

  function close() {
    node.hidden = true;
    onClose();
  }

  async function create() {
    const target_url = address.value.trim();
    if (!target_url) {
      ctx.toast(t('acc_webhooks_url_needed'), 'error');
      address.focus();
      return false;
    }
    const webhook = {
      target_url,
      agent_id: agent.value,
      event_types: ticked(),
      description: description.value.trim(),
    };
    let isMade = false;
    await making.place(async () => {
      const made = await createWebhook(ctx, webhook, listed());
      isMade = true;
      return { ...made, webhook };
    });
    return isMade;
  }

  const making = openOrder<{ id: string; secret: string; webhook: NewWebhook }>(ctx, 'webhook', {
    isOnlyHere: true,
    changed: paintSubmit,
    done({ id, secret, webhook }) {
      // the owner may have typed another webhook meanwhile
      if (['', webhook.target_url].includes(address.value.trim())) {
        const hadFocus = node.contains(document.activeElement);
        node.reset();
        node.hidden = true;
        if (hadFocus) onClose();
      }
      showSecret(secret, { name: nameOf(webhook), of: id });
      reloadList();
    },
    failed: (failure) => ctx.toastFailure(failure, errorText(failure, t('webhooks_create_failed'))),
  });

  function paintSubmit() {
    fill(submit, t(making.isUnderWay() ? 'acc_webhooks_saving' : 'acc_webhooks_create'));
    making.lock(submit);
  }

  offerAgents([]);
  const ticks = {
    get: ticked,
    set(types: string[]) {
      for (const box of events.querySelectorAll('input')) box.checked = types.includes(box.value);
    },
  };
  kept = keepFields(node, { ...ctx.copyOf('webhook'), fields: { address, agent, ticks, description } });
  paintSubmit();
  node.hidden = !making.isUnderWay();
  const place = () => (node.hidden ? '' : joined(t('acc_webhooks_new'), address.value.trim()));
  return { node, toggle, offerAgents, sayAgentsFailed, offerEvents, place };
}
