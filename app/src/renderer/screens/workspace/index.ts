// The workspace's name, description and billing address, and links to usage, billing and plans.
import { whileBusy } from '../../controls/busy-button.ts';
import { keepFields, type KeptFields, type Values } from '../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../controls/earlier-changes-note.ts';
import { saveOver } from '../../controls/save-over.ts';
import {
  asRecord,
  asText,
  fill,
  h,
  loadedView,
  openAddress,
  whenSubmitted,
  type MountedScreen,
  type ScreenContext,
} from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { t } from './words.ts';

export { words } from './words.ts';

/** A save sends back the whole record, of which only three fields are shown. */
type AccountWorkspace = Record<string, unknown>;

const SAVED_MS = 3000;
const LABELS = {
  name: 'workspacePage.nameLabel',
  description: 'description',
  billing_email: 'workspacePage.billingEmailLabel',
} as const;
const FIELDS = ['name', 'description', 'billing_email'] as const;

const fieldsOf = ({ name, description, billing_email }: AccountWorkspace) => ({
  name: asText(name),
  description: asText(description),
  billing_email: asText(billing_email),
});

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
  let kept: KeptFields | undefined;
  const save = h('button.primary', { type: 'submit' }, t('save'));
  const line = statusLine();
  const begun = h('div');
  let stopNotice = () => {};
  function take(record: AccountWorkspace) {
    const stored = fieldsOf(record);
    if (kept) return void kept.mergeRecord(stored);
    for (const name of FIELDS) boxes[name].value = stored[name];
    kept = keepFields(form, { ...ctx.copyOf('workspace', 'own'), fields: boxes });
    fill(begun, earlierChangesNote(kept, kept.fill));
  }

  /** A save sends the whole record, so it merges in what was changed elsewhere. */
  async function saveRecord() {
    stopNotice(); // it would also remove what this save says
    status(line);
    if (!kept) return;
    let now: AccountWorkspace | undefined;
    try {
      const done = await saveOver<Values, AccountWorkspace>(kept, {
        async read(): Promise<Values> {
          now = await view.fresh();
          return fieldsOf(now);
        },
        write: async (typed) => asRecord(await ctx.api('PUT', '/api/auth/workspace', { ...now, ...typed })),
        nameOf: (name) => t(LABELS[name as keyof typeof LABELS]),
        signal: ctx.signal,
      });
      if (!done) return;
      ctx.forget('workspace');
      take({ ...now, ...done.value, ...done.saved });
      status(line, `✓ ${t('saved')}`, 'ok');
      stopNotice = ctx.later(SAVED_MS, () => status(line));
    } catch (failure) {
      status(line, now ? failure : t('workspace_load_failed'), 'error', failure);
    }
  }

  const onsubmit = whenSubmitted(() => whileBusy(save, saveRecord));
  const waits = h('span.spinner');
  const form = h(
    'form.ns-card.ns-stack',
    { noValidate: true, inert: true, ariaBusy: 'true', onsubmit },
    begun,
    h('h2', t('workspacePage.basicInfo')),
    field(t('workspacePage.nameLabel'), boxes.name),
    field(t('description'), boxes.description),
    field(t('workspacePage.billingEmailLabel'), boxes.billing_email),
    h('.ns-row', save, line, waits),
  );

  const view = loadedView(ctx, {
    key: 'workspace',
    load: async () => asRecord(await ctx.get('/api/auth/workspace')),
    // the form is already there while the workspace loads, so that nothing below it moves
    waiting: form,
    paint(answer) {
      take(answer);
      Object.assign(form, { inert: false, ariaBusy: null });
      waits.remove();
      return form;
    },
    failed: t('workspace_load_failed'),
  });

  root.append(h('.ns-page', h('p.muted', t('workspacePage.subtitle')), view.node, links(ctx)));
  return { refresh: view.reload };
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
