// The row of one service: the connected accounts, and a form that connects another. Text typed in the form stays when
// the list of services is read again.
import { busyButton } from '../../controls/busy-button.ts';
import { whileSent } from '../../controls/locked-form.ts';
import { button } from '../../shared/element.ts';
import { appendRows, firstRows } from '../../shared/long-list.ts';
import { needsAttention, pluginsCatalog, type CatalogEntry } from '../../shared/plugins-catalog.ts';
import type { LiveRow } from '../../shared/rows-by-id.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import type { ConnectionInstance } from '../../../shared/records/connection.ts';
import { badge, fill, h } from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { providerTile } from '../kits/connections/index.ts';
import { connectorWhy } from './connector-words.ts';
import type { Tab } from './frame.ts';
import { openMigrationReport } from './migration-report.ts';
import { t } from './words.ts';

export interface ConnectorActions {
  share(account: ConnectionInstance): void;
  disconnect(account: ConnectionInstance): Promise<void>;
  /** Call this before opening a form: it closes the form that is open now. `close` will close the new one in turn. */
  openForm(owner: object, close: () => void): void;
  reload(): Promise<void>;
  connectInApps(slug: string, name: string): Promise<void>;
}

export function connectorRow(tab: Tab, entry: CatalogEntry, around: ConnectorActions): LiveRow<CatalogEntry> {
  const { ctx, wait } = tab;
  const about = h('.ns-row');
  const accounts = h('ul.conn-accounts-of');
  const drawn = firstRows(8);
  const form = h('div', { hidden: true });
  const row = h(
    'li.conn-row',
    { tabIndex: -1, dataset: { provider: entry.provider } },
    about,
    accounts,
    form,
  );
  const ifDifferent = whenDifferent();
  const nameOf = () => (entry.labelKey ? t(entry.labelKey) : entry.label || entry.provider);

  function close() {
    const hadFocus = form.contains(document.activeElement);
    fill(form).hidden = true;
    paint();
    if (hadFocus) about.querySelector('button')?.focus();
  }

  function toggle(build: () => HTMLElement) {
    if (!form.hidden) return close();
    around.openForm(row, close);
    fill(form, build()).hidden = false;
    paint();
    form.querySelector<HTMLElement>('input, textarea')?.focus();
  }

  function action() {
    const name = inOwnDirection(nameOf());
    const { lane, oauth, oauth_available, token_fallback, oauth_input, provider, instances } = entry;
    const isOneClick = oauth && (oauth_available || !token_fallback);
    if (lane === 'composio')
      return busyButton('', t('connectorsCard.connectViaApps', { name }), () =>
        around.connectInApps(entry.composio_slug || provider, nameOf()),
      );
    if (isOneClick && oauth_available) {
      const words = instances.length
        ? t('connectorsCard.addAnotherAccount', { name })
        : t('socialConnect.card.connectTitle', { platform: name });
      return busyButton('', words, () => (oauth_input ? toggle(inputForm) : wait.signIn(provider, nameOf())));
    }
    if (isOneClick) return h('span.ns-faint', t('connectorsCard.oauthNotConfigured'));
    const words = !form.hidden ? t('cancel') : t(instances.length ? 'connectorsCard.addAnother' : 'connect');
    return button('', words, () => toggle(tokenForm));
  }

  function paint() {
    const { provider, instances, docs, description } = entry;
    const count = instances.length;
    const info = docs || description;
    const hadFocus = about.contains(document.activeElement);
    const report = button('', t('connectorsCard.migrationReport'), () => openMigrationReport(tab));
    report.dataset.tip = t('connectorsCard.migrationHint');
    fill(
      about,
      providerTile(provider),
      h(
        '.ns-grow',
        h(
          '.ns-row',
          h('strong', h('bdi', { 'data-row-name': '' }, nameOf())),
          count > 0 && badge(t('connectorsCard.connectedBadge', { count }), 'ok'),
          pluginsCatalog.status(entry) === 'attention' && badge(t('plugins_attention'), 'warn'),
        ),
        h(
          'p.ns-faint',
          count
            ? t('connectorsCard.accountsSummary', { count })
            : t('connectorsCard.noAccounts', { name: inOwnDirection(nameOf()) }),
          ' · ',
          t(`plugins_${pluginsCatalog.category(entry)}`),
        ),
        !!info &&
          h('details', h('summary', t('connectorsCard.apiNotes')), h('p.muted', { dir: 'auto' }, info)),
      ),
      h('.ns-row.ns-end', provider === 'make' && count > 0 && report, action()),
    );
    if (hadFocus && !about.contains(document.activeElement)) about.querySelector('button')?.focus();
    appendRows(fill(accounts), instances, (account) => accountLine(account, around), drawn);
  }

  function tokenForm() {
    const { connect_fields = {}, token_hint, provider } = entry;
    const service = entry.label || provider;
    const extra = Object.entries(connect_fields).map(([key, spec]) => {
      const input = h('input', { ...unremembered, placeholder: spec.placeholder, value: spec.default ?? '' });
      return { key, input, node: field(spec.label || key, input, spec.hint) };
    });
    const token = h('textarea', {
      ...unremembered,
      rows: 2,
      placeholder: t('connectorsCard.tokenPlaceholder'),
    });
    const line = statusLine();
    const submit = h('button.primary', { type: 'submit' }, t('connectorsCard.saveConnect'));

    async function send() {
      const value = token.value.trim();
      status(line);
      if (!value) {
        token.focus();
        return status(line, t('connectorsCard.errNoToken'), 'error');
      }
      const { length } = entry.instances;
      const name = length ? `${service} ${length + 1}` : service;
      const typed = Object.fromEntries(extra.map(({ key, input }) => [key, input.value]));
      try {
        await ctx.qv2.connectToken(provider, { token: value, name, connect_fields: typed });
      } catch (failure) {
        const words = extra.length
          ? 'connectorsCard.errConnectTokenFields'
          : 'connectorsCard.errConnectToken';
        return status(
          line,
          connectorWhy(failure, t(words, { name: inOwnDirection(service) })),
          'error',
          failure,
        );
      }
      token.value = '';
      close();
      await around.reload();
    }

    return h(
      'form.ns-card.ns-stack',
      { onsubmit: submitting(submit, send) },
      extra.map(({ node }) => node),
      field(t('connectorsCard.tokenLabel', { name: inOwnDirection(service) }), token, token_hint),
      h('p.ns-faint', t('connectorsCard.tokenStored')),
      line,
      h('.ns-row.ns-end', submit),
    );
  }

  function inputForm() {
    const { field: id, label, placeholder } = entry.oauth_input ?? {};
    const input = h('input', { ...unremembered, placeholder });
    const submit = h('button.primary', { type: 'submit' }, t('connectorsCard.continueLogin'));
    function send() {
      const value = input.value.trim();
      if (!value) return input.focus();
      close();
      return wait.signIn(entry.provider, nameOf(), value);
    }
    return h(
      'form.ns-card.ns-stack',
      { onsubmit: submitting(submit, send) },
      field(label || id || nameOf(), input),
      h('.ns-row.ns-end', button('', t('cancel'), close), submit),
    );
  }

  function update(latest: CatalogEntry) {
    entry = latest;
    ifDifferent(latest, paint);
  }
  update(entry);
  ctx.onLeave(() => fill(form));
  return { row, update };
}

export const unremembered = { autocomplete: 'off', spellcheck: 'false', dir: 'ltr', 'data-secret': '' };

export const submitting = (submit: HTMLButtonElement, send: () => unknown) => (event: Event) => {
  event.preventDefault();
  void whileSent(submit, send);
};

export function accountLine(
  account: ConnectionInstance,
  { share, disconnect }: ConnectorActions,
  about = '',
) {
  const name = account.label || account.id;
  const sharing = button('', t('share'), () => share(account));
  const leaving = busyButton('', t('disconnect_account'), () => disconnect(account));
  return h(
    'li.ns-row',
    { dataset: { connection: account.id } },
    h(
      '.ns-grow.ns-row',
      h('bdi', { 'data-row-name': '' }, name),
      !!about && h('span.ns-faint', about),
      needsAttention(account) && badge(t('plugins_attention'), 'warn'),
    ),
    sharing,
    leaving,
  );
}
