// Agent webhooks: the platform sends events of conversations to these addresses, signed with the webhook's secret.
import './webhooks.css';
import { h, secretPanel, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { newButton, readAgents, type Named } from '../kits/account/index.ts';
import { webhookForm } from './webhook-form.ts';
import { webhookList } from './webhook-list.ts';
import { t, tNodes } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const newWebhook = newButton(t('acc_webhooks_new'), () => form.toggle());
  const backToStart = () => newWebhook.focus();
  const reveal = secretPanel(ctx, {
    title: t('acc_webhooks_secret_title'),
    hint: t('acc_webhooks_secret_hint'),
    dismiss: t('acc_webhooks_got_it'),
    onDismiss: backToStart,
  });

  function showSecret(secret: string, webhook: { name: string; of: string }) {
    if (secret) reveal.show(secret, webhook);
    else ctx.toast(t('webhooks_no_secret'), 'error');
  }

  const form = webhookForm(ctx, {
    showSecret,
    reloadList: () => list.reload(),
    listed: () => list.shown(),
    onClose: backToStart,
    loadAgents,
  });
  let agentsFailed = false;
  const list = webhookList(ctx, {
    showSecret,
    onListed(eventTypes) {
      form.offerEvents(eventTypes);
      if (agentsFailed) void loadAgents(); // try again, since the platform answers now
    },
  });

  /** Reads the agents' names. If that fails, the form says so, while the list shows the agents' ids. */
  async function loadAgents() {
    agentsFailed = false;
    const paint = (agents: Named[]) => [form.offerAgents(agents), list.nameAgents(agents)];
    await ctx
      .cached('agents', () => readAgents(ctx), paint)
      .catch(() => {
        agentsFailed = true;
        form.sayAgentsFailed();
      });
  }
  void loadAgents();

  const intro = tNodes('acc_webhooks_intro', { header: h('code', { dir: 'ltr' }, 'X-QVE2-Signature') });
  const head = h('.ns-row', h('p.muted.ns-grow.webhooks-intro', intro), newWebhook);
  root.append(h('.ns-page', head, form.node, reveal.node, list.node));
  return {
    refresh: () => Promise.all([list.reload(), list.reloadLog(), loadAgents()]),
    placeOf: () => list.place() || form.place(),
  };
}
