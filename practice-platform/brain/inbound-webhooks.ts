// Addresses to which other systems can send content without signing in. Each delivery becomes a source.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Brains } from './brains.ts';
import { addSource, madeNotebook, type Brain, type InboundWebhook } from './records.ts';
import type { BrainLookup } from './brain-lookup.ts';

export function inboundWebhookRoutes({ brainOf, notebookOf }: BrainLookup, brains: Brains): Routes {
  function webhookOf(call: Call) {
    const webhook = brainOf(call).webhooks.find(({ id }) => id === call.ids.webhook);
    if (!webhook) throw new Refusal(404, 'Webhook not found');
    return webhook;
  }

  const listed = (brain: Brain, webhook: InboundWebhook) => ({
    ...webhook,
    notebook_title: brain.notebooks.find(({ id }) => id === webhook.notebook_id)?.title ?? '',
  });

  function targetOf(brain: Brain, { target_mode, notebook_id, new_notebook_title, name }: InboundWebhook) {
    const known = brain.notebooks.find(({ id, title }) =>
      target_mode === 'create' ? title === new_notebook_title : id === notebook_id,
    );
    const notebook = known ?? madeNotebook(new_notebook_title || name);
    if (!known) brain.notebooks.push(notebook);
    return notebook;
  }

  return {
    'GET /api/kb/webhooks': (call) => {
      const brain = brainOf(call);
      return { body: { webhooks: brain.webhooks.map((webhook) => listed(brain, webhook)) } };
    },
    'POST /api/kb/webhooks': (call) => {
      const { name, target_mode, notebook_id, new_notebook_title } = call.body;
      const isNew = target_mode === 'create';
      if (isNew && !asText(new_notebook_title)) throw new Refusal(422, 'Enter a name for the new notebook.');
      brainOf(call).webhooks.push({
        id: randomUUID(),
        name: asText(name),
        token: randomUUID().replaceAll('-', ''),
        enabled: true,
        target_mode: isNew ? 'create' : 'notebook',
        notebook_id: isNew ? null : notebookOf(call, notebook_id).id,
        new_notebook_title: isNew ? asText(new_notebook_title) : null,
        call_count: 0,
      });
      return {};
    },
    'PATCH /api/kb/webhooks/{webhook}': (call) => {
      webhookOf(call).enabled = call.body.enabled === true;
      return {};
    },
    'DELETE /api/kb/webhooks/{webhook}': (call) => {
      const { webhooks } = brainOf(call);
      webhooks.splice(webhooks.indexOf(webhookOf(call)), 1);
      return {};
    },
    // Accepts text, or JSON with a title and a text.
    'POST /api/kb/webhooks/{token}/ingest': ({ ids, body, bytes }) => {
      const brain = brains.all().find(({ webhooks }) => webhooks.some(({ token }) => token === ids.token));
      const webhook = brain?.webhooks.find(({ token }) => token === ids.token);
      if (!brain || !webhook) throw new Refusal(404, 'Unknown address');
      if (!webhook.enabled) throw new Refusal(403, 'This webhook is turned off');
      webhook.call_count++;
      const title = asText(body.title) || `${webhook.name} ${webhook.call_count}`;
      const text = Buffer.from(asText(body.text) || bytes.toString());
      const source = addSource(targetOf(brain, webhook), `${title}.txt`, 'text/plain', text);
      return { status: 202, body: { id: source.id } };
    },
  };
}
