// The workspace's name, description and billing address, and the ways to what it costs.
import { whileBusy } from '../../controls/busy-button.ts';
import {
  asRecord,
  asText,
  h,
  loadedView,
  openAddress,
  type MountedScreen,
  type ScreenContext,
} from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { t } from './words.ts';

export { words } from './words.ts';

/** All of it travels back when it is saved; only three fields are shown. */
type AccountWorkspace = Record<string, unknown>;

const SAVED_MS = 3000;
const FIELDS = ['name', 'description', 'billing_email'] as const;

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const boxes = {
    name: h('input', { dir: 'auto', placeholder: t('workspacePage.namePlaceholder') }),
    description: h('textarea', {
      rows: 3,
      dir: 'auto',
      placeholder: t('workspacePage.descriptionPlaceholder'),
    }),
    billing_email: h('input', { type: 'email', dir: 'ltr', placeholder: 'billing@company.com' }),
  };
  const touched = new Set<string>();
  const save = h('button.primary', { type: 'submit' }, t('workspacePage.save'));
  const line = statusLine();
  let record: AccountWorkspace = {};

  function take(answer: AccountWorkspace) {
    record = answer;
    for (const name of FIELDS) if (!touched.has(name)) boxes[name].value = asText(record[name]);
  }

  async function saveRecord() {
    status(line);
    try {
      // the rest of the record goes back with the fields, so an old one would undo what was changed elsewhere
      const now = await view.fresh().catch(() => undefined);
      if (!now) return status(line, t('workspace_load_failed'), 'error');
      const typed = Object.fromEntries(FIELDS.map((name) => [name, boxes[name].value]));
      const saved = asRecord(await ctx.api('PUT', '/api/auth/workspace', { ...now, ...typed }));
      // what was written while it was being saved is still the owner's
      for (const name of FIELDS) if (boxes[name].value === typed[name]) touched.delete(name);
      ctx.forget('workspace');
      take({ ...now, ...typed, ...saved });
      status(line, `✓ ${t('workspacePage.saved')}`, 'ok');
      ctx.later(SAVED_MS, () => status(line));
    } catch (failure) {
      status(line, failure);
    }
  }

  function onsubmit(event: Event) {
    event.preventDefault();
    void whileBusy(save, saveRecord);
  }
  function oninput({ target }: Event) {
    for (const name of FIELDS) if (boxes[name] === target) touched.add(name);
  }
  const form = h(
    'form.ns-card.ns-stack',
    { noValidate: true, inert: true, onsubmit, oninput },
    h('h2', t('workspacePage.basicInfo')),
    field(t('workspacePage.nameLabel'), boxes.name),
    field(t('workspacePage.descriptionLabel'), boxes.description),
    field(t('workspacePage.billingEmailLabel'), boxes.billing_email),
    h('.ns-row', save, line),
  );

  const view = loadedView(ctx, {
    key: 'workspace',
    load: async () => asRecord(await ctx.get('/api/auth/workspace')),
    // nothing below it moves when the answer comes
    waiting: form,
    paint(answer) {
      take(answer);
      form.inert = false;
      return form;
    },
    failed: t('workspace_load_failed'),
  });

  root.append(h('.ns-page', h('p.muted', t('workspacePage.subtitle')), view.node, links(ctx)));
  return { refresh: () => (touched.size ? undefined : view.reload()) };
}

function links(ctx: ScreenContext) {
  const card = (icon: string, title: string, about: string, onclick: () => unknown) =>
    h(
      'button.ns-card',
      { type: 'button', onclick },
      h('strong', h('span', { ariaHidden: 'true' }, icon), ` ${title}`),
      h('span.muted', about),
    );
  return h(
    '.ns-cards',
    card('📊', t('accountSidebar.creditUsage'), t('workspacePage.usageDesc'), () =>
      openAddress('/credit-usage'),
    ),
    card('💳', t('accountSidebar.billing'), t('workspacePage.billingDesc'), () =>
      ctx.window.openScreen('plan'),
    ),
    card('🚀', t('accountSidebar.upgradePlan'), t('workspacePage.upgradeDesc'), () =>
      ctx.window.openScreen('upgrade'),
    ),
  );
}
