// The webhooks, with the deliveries of the webhook that the owner acted on last.
import { literal, panelRow, panelRows } from '../../controls/panel-parts.ts';
import { iconEl } from '../../look/icons.ts';
import { badge, emptyNote, fill, h, loadedView, openOrder, type ScreenContext } from '../host/index.ts';
import { rowActions, type Named } from '../kits/account/index.ts';
import { deliveryLog } from './delivery-log.ts';
import {
  deleteWebhook,
  listWebhooks,
  nameOf,
  rotateSecret,
  sendTest,
  setStatus,
  type WebhookSubscription,
} from './routes.ts';
import { t, tNodes } from './words.ts';

/** After this time the platform has usually tried to deliver a test. */
const TEST_TAKES_MS = 800;

interface Around {
  showSecret(secret: string, webhook: { name: string; of: string }): void;
  onListed(eventTypes: string[]): void;
}

interface Card {
  webhook: WebhookSubscription;
  agent: HTMLElement;
  logArea: HTMLElement;
  rotate: HTMLButtonElement;
}

export function webhookList(ctx: ScreenContext, { showSecret, onListed }: Around) {
  const cards = new Map<string, Card>();
  let agents: Named[] = [];
  let selected: { id: string; log: ReturnType<typeof deliveryLog> } | undefined;

  const rotating = openOrder<{ secret: string; webhook: WebhookSubscription }>(ctx, 'new secret', {
    isOnlyHere: true,
    changed() {
      for (const [id, card] of cards) rotating.lock(card.rotate, id);
    },
    done({ secret, webhook }) {
      showSecret(secret, { name: nameOf(webhook), of: webhook.id });
      if (!secret) void view.reload();
    },
    failed: sayFailed,
  });
  const rows = panelRows(webhookRow);
  const view = loadedView(ctx, {
    key: 'webhooks',
    load: () => listWebhooks(ctx),
    paint({ subscriptions, event_types }) {
      onListed(event_types);
      cards.clear();
      if (!subscriptions.length) return emptyNote(t('acc_webhooks_empty'), t('webhooks_empty_hint'));
      return rows(subscriptions);
    },
    failed: t('webhooks_load_failed'),
  });

  function webhookRow(webhook: WebhookSubscription) {
    const { id, description, target_url, event_types, status } = webhook;
    const isActive = status === 'active';
    const { row, text, actions } = panelRow(iconEl('bolt', 16));
    const [agent, logArea] = [h('bdi'), h('div')];
    const address = literal(target_url);
    if (!description) address.dataset.rowName = '';
    const events = h('bdi', event_types.join(', ') || t('acc_webhooks_all_events'));
    const onSelected = (work: () => Promise<unknown>) => () => {
      select(id);
      return told(work());
    };
    const buttons = rowActions([
      ['test', t('acc_webhooks_test'), onSelected(() => test(id))],
      ['log', t('acc_webhooks_log'), () => select(id)],
      [
        'status',
        t(isActive ? 'pause' : 'resume'),
        onSelected(() => setStatus(ctx, id, isActive ? 'paused' : 'active').then(view.reload)),
      ],
      ['rotate', t('acc_webhooks_rotate'), onSelected(() => rotate(webhook))],
      ['delete', t('delete'), () => told(remove(id))],
    ]);
    const rotateButton = buttons.querySelector<HTMLButtonElement>('[data-act=rotate]')!;
    rotating.lock(rotateButton, id);
    const card = { webhook, agent, logArea, rotate: rotateButton };
    cards.set(id, card);
    nameAgent(card);
    placeLog(id, card);
    row.dataset.sub = id;
    actions.remove();
    text.append(
      h(
        '.panel-row-title.ns-row',
        !!description && h('bdi', { 'data-row-name': '' }, description),
        isActive ? badge(t('acc_webhooks_active'), 'ok') : badge(t('acc_webhooks_paused'), 'warn'),
      ),
      h('p.muted', address),
      h(
        'p.panel-row-line',
        tNodes('acc_webhooks_agent_line', { agent }),
        ' · ',
        tNodes('acc_webhooks_events_line', { events }),
      ),
      buttons,
      logArea,
    );
    return row;
  }

  const told = (work: Promise<unknown>) => work.catch(sayFailed);
  function sayFailed(failure: unknown) {
    ctx.toastFailure(failure);
  }

  function nameAgents(known: Named[]) {
    agents = known;
    for (const card of cards.values()) nameAgent(card);
  }
  function nameAgent({ webhook, agent }: Card) {
    const name = agents.find(({ id }) => id === webhook.agent_id)?.name ?? webhook.agent_id;
    fill(agent, name || t('acc_webhooks_agent_all'));
  }

  /** Shows the webhook's deliveries, or reads them again. */
  function select(id: string) {
    if (selected?.id === id) return void selected.log.reload();
    selected = { id, log: deliveryLog(ctx, id) };
    for (const [one, card] of cards) placeLog(one, card);
  }

  const placeLog = (id: string, { logArea }: Card) => fill(logArea, selected?.id === id && selected.log.node);

  async function test(id: string) {
    await sendTest(ctx, id);
    ctx.toast(t('acc_webhooks_ping_sent'), 'ok');
    ctx.later(TEST_TAKES_MS, () => selected?.id === id && selected.log.reload());
  }

  const rotate = (webhook: WebhookSubscription) =>
    rotating.place(async () => ({ secret: await rotateSecret(ctx, webhook.id), webhook }), webhook.id);

  async function remove(id: string) {
    if (!(await ctx.confirm(t('acc_webhooks_confirm_delete'), { ok: t('delete'), danger: true }))) return;
    await deleteWebhook(ctx, id);
    if (selected?.id === id) selected = undefined;
    await view.reload();
  }

  /** The selected webhook. Undefined if it is no longer in the list. */
  const selectedWebhook = () => selected && cards.get(selected.id)?.webhook;

  return {
    node: view.node,
    reload: view.reload,
    shown: () => view.shown()?.subscriptions,
    reloadLog: () => selectedWebhook() && selected?.log.reload(),
    nameAgents,
    place() {
      const webhook = selectedWebhook();
      return webhook ? nameOf(webhook) : '';
    },
  };
}
