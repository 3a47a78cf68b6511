// Webhooks: addresses to which other systems send content for notebooks.
import { busyButton, whileBusy } from '../../../controls/busy-button.ts';
import { whileSent } from '../../../controls/locked-form.ts';
import { makeToggle } from '../../../controls/fields.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { literal } from '../../../controls/panel-parts.ts';
import { button } from '../../../shared/element.ts';
import { joined } from '../../../words/figures.ts';
import { h, loadedView, whenSubmitted } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { Changes } from '../library/changes.ts';
import type { InboundWebhook, NewWebhook } from '../routes/index.ts';
import { t } from '../words.ts';

export function openWebhooks(brain: Brain, changes: Changes) {
  const { ctx, box, routes, library, attempt } = brain;
  // no `key`, so that the list isn't remembered for the next visit: the addresses are secret
  const view = loadedView(ctx, {
    load: routes.listWebhooks,
    failed: t('webhooks_failed'),
    paint: (webhooks: InboundWebhook[]) =>
      webhooks.length ? h('.ns-stack', webhooks.map(webhookCard)) : h('p.empty', t('no_webhooks')),
  });

  const addressOf = ({ token }: InboundWebhook) =>
    `${ctx.webBase}/api/kb/webhooks/${encodeURIComponent(token)}/ingest`;

  function webhookCard(webhook: InboundWebhook) {
    const { id, enabled, createsNotebook, notebook, call_count: n } = webhook;
    const name = webhook.name || t('untitled');
    const { toggle, box: tick } = makeToggle(enabled);
    tick.ariaLabel = t('webhook_on', { name });
    tick.onchange = () => {
      const wanted = tick.checked;
      void whileBusy(tick, async () => {
        if (!(await attempt(() => routes.switchWebhook(id, wanted)))) tick.checked = !wanted;
      });
    };

    async function remove() {
      const question = t('confirm_delete_webhook', { name });
      if (!(await ctx.confirm(question, { ok: t('delete'), danger: true }))) return;
      await attempt(async () => {
        await routes.deleteWebhook(id);
        await view.reload();
      });
    }

    return h(
      '.ns-card.ns-stack.brain-webhook',
      { 'data-named-row': '' },
      h('.ns-row', h('bdi.panel-row-title.ns-grow', { 'data-row-name': '' }, name), toggle),
      h('.ns-code', literal(addressOf(webhook))),
      h(
        '.ns-row',
        h(
          'span.ns-faint.ns-grow',
          { dir: 'auto' },
          joined(
            createsNotebook ? t('webhook_creates', { name: notebook }) : notebook,
            t(n === 1 ? 'n_calls_one' : 'n_calls', { n }),
          ),
        ),
        button('', t('copy'), () => changes.copyLink(addressOf(webhook))),
        busyButton('danger', t('delete'), remove),
      ),
    );
  }

  function newWebhook() {
    const name = h('input', { dir: 'auto', maxLength: 100, placeholder: t('name') });
    const target = h(
      'select',
      { ariaLabel: t('webhook_target') },
      h('option', { value: 'notebook' }, t('webhook_into_notebook')),
      h('option', { value: 'create' }, t('webhook_new_notebook')),
    );
    const notebook = h(
      'select',
      { ariaLabel: t('notebook') },
      library.held.notebooks.map(({ id, title }) => h('option', { value: id }, title || id)),
    );
    const title = h('input', { dir: 'auto', maxLength: 200, placeholder: t('notebook_name'), hidden: true });
    const create = h('button.primary', { type: 'submit' }, t('create'));
    target.onchange = () => {
      title.hidden = target.value !== 'create';
      notebook.hidden = !title.hidden;
    };
    if (!notebook.options.length) {
      target.value = 'create';
      target.onchange(new Event('change'));
    }

    async function send() {
      const isNew = target.value === 'create';
      if (isNew && !title.value.trim()) {
        title.focus();
        return false;
      }
      return attempt(async () => {
        const webhook: NewWebhook = {
          name: name.value.trim() || t('webhook'),
          target_mode: isNew ? 'create' : 'notebook',
          notebook_id: isNew ? null : notebook.value,
          new_notebook_title: isNew ? title.value.trim() : null,
        };
        await routes.createWebhook(webhook);
        name.value = title.value = '';
        await view.reload();
      });
    }

    const onsubmit = whenSubmitted(() => whileSent(create, () => kept.save(send)));

    const form = h(
      'form.ns-card.ns-stack',
      { noValidate: true, onsubmit },
      h('h3', t('new_webhook')),
      name,
      target,
      notebook,
      title,
      h('.ns-row.ns-end', create),
    );
    const kept = keepFields(form, {
      ...ctx.copyOf('webhook'),
      fields: { name, target, notebook, title },
    });
    return form;
  }

  ctx.sheet({
    over: box,
    class: 'wide',
    title: t('webhooks'),
    body: h('.ns-stack', h('p.muted', t('webhooks_intro')), view.node, newWebhook()),
  });
}
