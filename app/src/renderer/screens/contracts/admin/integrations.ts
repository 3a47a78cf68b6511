// The tab for connecting other systems: access keys, template ids, the webhook, and a guide.
import { route } from '../../../../shared/platform-path.ts';
import { badge, asText, loadedView, openOrder, secretPanel, type ScreenContext } from '../../host/index.ts';
import { keepFields, type Values } from '../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { mergeBeforeSave } from '../../../controls/save-over.ts';
import { rowsAnew } from '../../../shared/long-list.ts';
import { isUnanswered } from '../../../shared/unanswered.ts';
import { button, copyAndTell, field, h, input, toast, type Child } from '../../kits/making/index.ts';
import { check, muted, textInput, type View } from '../parts.ts';
import { errorWords, problem } from '../errors.ts';
import type { Template } from '../records.ts';
import { copyInWorkspace, type AccessKey } from '../routes.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';
import { guide } from './guide.ts';

export function integrationsView(shell: Shell): View {
  const life = shell.ctx.host;
  const card = (title: string, note: string, box: Node) =>
    h('section.ns-card.ns-stack', h('h4', t(title)), muted(t(note)), box);
  const way = (title: string, text: string) => h('li', h('b', t(title)), ' ', t(text));
  return {
    node: h(
      '.ns-stack',
      h(
        'section.ns-card.ns-stack',
        h('h3', t('Connect other systems')),
        h('p', t('Your contracts can talk to your CRM, website or automations, in both directions:')),
        h(
          'ul',
          way(
            'From your system to here:',
            "Create a contract from a template with the customer's details filled in, lock values such as the price, and get a personal signing link to send.",
          ),
          way(
            'From here to your system:',
            'When a contract is signed, a signed message goes to the address you set (a webhook), and you can read the answers and download the signed document.',
          ),
        ),
      ),
      h('h3', t('Step 1: an access key')),
      card(
        'Connect systems through the API',
        'Another system, such as a CRM, can create contracts with filled-in details, read status and answers, and download the signed documents. A key acts with the permissions of the person who made it.',
        keysBox(shell, life),
      ),
      h('h3', t('Step 2: your templates')),
      card(
        'Templates',
        'The template id is what you pass to create a contract from it.',
        templatesBox(shell, life),
      ),
      h('h3', t('Step 3: an update when a contract is signed')),
      card(
        'Run an external system after signing',
        'After all recipients finish and the signed copies are stored, a signed event is sent to your endpoint. Delivery failures are retried without undoing the signature.',
        webhookBox(shell, life),
      ),
      guide(shell.ctx.absolute('/').replace(/\/$/, '')),
    ),
  };
}

/** A box whose content is read from the platform. The owner's unsaved changes stay when the content is read again. */
const loadedBox = <Answer>(
  life: ScreenContext,
  load: () => Promise<Answer>,
  paint: (answer: Answer) => Child,
) => loadedView(life, { load, paint, failed: errorWords });

function keysBox(shell: Shell, life: ScreenContext): HTMLElement {
  const { api, ctx } = shell;
  const { wid } = shell.state;
  const reveal = secretPanel(life, {
    key: `key ${wid}`,
    title: t('Save this key now. It is shown only once.'),
  });
  const name = textInput('', () => {}, { maxLength: 80, placeholder: t('For example: CRM') });
  const making = openOrder<{ key: string; text: string }>(life, `key ${wid}`, {
    isOnlyHere: true,
    changed: () => making.lock(submit),
    done({ key, text }) {
      void list.reload();
      if (!key) return shell.fail(problem('key_not_shown'));
      if (name.value.trim() === text) name.value = ''; // the owner may have typed another name by now
      reveal.show(key, { name: text });
    },
    failed: shell.fail,
  });
  const submit = button(t('Create key'), create, { kind: 'primary' });
  making.lock(submit);
  async function create() {
    const text = name.value.trim();
    if (!text) return name.focus();
    await kept.save(async () => {
      let isMade = false;
      await making.place(async () => {
        const key = await api.createKey(wid, text);
        isMade = true;
        return { key, text };
      });
      return isMade;
    });
  }
  async function revoke({ id }: AccessKey) {
    const word = t('Revoke');
    const text = t('Revoke this key? Systems using it will stop working.');
    if (!(await ctx.confirmDo(word, text, word))) return;
    await shell.attempt(async () => {
      await api.revokeKey(wid, id);
      await list.reload();
    });
  }
  const list = loadedBox(
    life,
    () => api.keys(wid),
    (keys) =>
      h(
        'ul.ct-lines',
        keys.map((key) =>
          h(
            'li',
            h(
              'span.ns-grow',
              h('bdi', { 'data-row-name': '' }, key.name),
              ' ',
              h('code', { dir: 'ltr' }, `…${key.last4}`),
            ),
            key.revoked_at ? badge(t('Revoked')) : button(t('Revoke'), () => revoke(key), { small: true }),
          ),
        ),
      ),
  );
  const adding = h('.ct-inline', field(t('Key name'), name), submit);
  const kept = keepFields(adding, { ...copyInWorkspace(life, wid, 'key'), fields: { name } });
  return h('.ns-stack', adding, reveal.node, list.node);
}

function templatesBox(shell: Shell, life: ScreenContext): HTMLElement {
  const { wid } = shell.state;
  const rows = rowsAnew<Template>(
    () => h('ul.ct-lines'),
    ({ id, name }) =>
      h(
        'li',
        h('span.ns-grow', h('bdi', { 'data-row-name': '' }, name), ' ', h('code', { dir: 'ltr' }, id)),
        button(t('Copy'), () => copyAndTell(id), { small: true, icon: 'copy' }),
      ),
  );
  return loadedBox(
    life,
    () => shell.api.templates(wid),
    (templates) =>
      templates.length
        ? rows(templates)
        : muted(t('No templates yet. Save a document as a template and it appears here.')),
  ).node;
}

function webhookBox(shell: Shell, life: ScreenContext): HTMLElement {
  const { api } = shell;
  const { wid } = shell.state;
  const reveal = secretPanel(life, {
    key: `webhook ${wid}`,
    title: t('Save the verification secret now. It is shown only once.'),
  });
  let submit: HTMLButtonElement | undefined;
  const lock = () => submit && saving.lock(submit);
  /** Saves the webhook. `done` gets the webhook's new secret, or an empty text if the platform made none. */
  const saving = openOrder<string>(life, `webhook ${wid}`, {
    isOnlyHere: true,
    changed: lock,
    done(secret) {
      if (secret) reveal.show(secret, { name: '', of: 'webhook' });
      void box.reload();
    },
    failed: (failure) => shell.fail(isUnanswered(failure) ? problem('secret_not_shown') : failure),
  });
  const names = {
    url: 'Webhook URL',
    enabled: 'Enable integration',
    values: 'Also send names, emails and form answers to the external system',
    rotate: 'Generate a new verification secret',
  } as const;
  const box = loadedBox(
    life,
    () => api.webhook(wid),
    (settings) => {
      const url = input({
        type: 'url',
        dir: 'ltr',
        value: asText(settings.url),
        placeholder: 'https://crm.company.example/contracts',
      });
      const next = { ...settings, rotate_secret: false };
      const keep = (key: string) => (on: boolean) => Object.assign(next, { [key]: on });
      /** Merges the owner's changes with settings that others have saved. False if the owner wants to go on editing. */
      const isWhole = async () =>
        !!(await mergeBeforeSave<Values>(kept, {
          async read(): Promise<Values> {
            const now = await api.webhook(wid);
            const { enabled, include_values } = now;
            return {
              url: asText(now.url),
              enabled: enabled === true,
              values: include_values === true,
              rotate: false,
            };
          },
          nameOf: (field) => t(names[field as keyof typeof names]),
          signal: life.signal,
        }).catch(shell.fail));
      const save = async () =>
        (await isWhole()) &&
        kept.save(async () => {
          let isSaved = false;
          await saving.place(async () => {
            const secret = await api.saveWebhook(wid, { ...next, url: url.value.trim() });
            isSaved = true;
            toast(t('Integration saved'), 'ok');
            return secret;
          });
          return isSaved;
        });
      submit = button(t('Save integration'), save, { kind: 'primary' });
      lock();
      const ticks = [
        check(settings.enabled === true, t(names.enabled), keep('enabled')),
        check(settings.include_values === true, t(names.values), keep('include_values')),
        check(false, t(names.rotate), keep('rotate_secret')),
      ];
      const [enabled, values, rotate] = ticks.map((tick) => tick.querySelector('input')!);
      const form = h('.ns-stack', field(t(names.url), url), ticks, h('div', submit));
      const kept = keepFields(form, {
        ...life.copyOf('webhook', wid, route`/api/contracts/workspaces/${wid}/webhook`),
        fields: { url, enabled: enabled!, values: values!, rotate: rotate! },
      });
      form.prepend(earlierChangesNote(kept, kept.fill) ?? '');
      return form;
    },
  );
  return h(
    '.ns-stack',
    box.node,
    h(
      'code.ns-code',
      { dir: 'ltr' },
      'contract.completed · X-Contract-Event · X-Contract-Timestamp · X-Contract-Signature',
    ),
    reveal.node,
  );
}
