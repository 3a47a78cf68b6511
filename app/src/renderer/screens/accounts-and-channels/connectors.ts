// The platform's own connectors, and MCP servers by their address: connect, share, disconnect.
import { endCopies } from '../../controls/working-copy.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { button } from '../../shared/element.ts';
import { choiceButtons } from '../../controls/choice-buttons.ts';
import { fill, h, loadedView, searchInput } from '../host/index.ts';
import { nearEnd } from '../../shared/long-list.ts';
import { pluginsCatalog, type CatalogEntry, type Category } from '../../shared/plugins-catalog.ts';
import { rowsById } from '../../shared/rows-by-id.ts';
import { connectorRow, type ConnectorActions } from './connector-row.ts';
import { connectorWhy } from './connector-words.ts';
import type { Tab, TabPane } from './frame.ts';
import { mcpServers } from './mcp-servers.ts';
import { head, openShare } from './parts.ts';
import { t } from './words.ts';

/** Providers that this list leaves out, because they have a tab or a section of their own. */
const ELSEWHERE = ['facebook', 'google_drive', 'gmail_composio', 'imap', 'mcp'];

/** About as many rows as a window shows. More are added as the owner scrolls towards the end of the list. */
const ROWS_AT_ONCE = 14;

export function connectorsTab(tab: Tab, connectInApps: ConnectorActions['connectInApps']): TabPane {
  const { ctx, clear, say } = tab;
  let entries: CatalogEntry[] = [];
  let texts = new Map<string, string>();
  let category: Category | 'all' = 'all';
  let openForm: { owner: object; close(): void } | undefined;

  const actions: ConnectorActions = {
    share({ id, label = '' }) {
      openShare(tab, {
        id,
        title: t('connectorsCard.shareTitle', { name: inOwnDirection(label || id) }),
        hint: t('connectorsCard.shareHint'),
        withApps: true,
        failed: t('connectorsCard.errSaveGrant'),
      });
    },
    async disconnect({ id, label }) {
      const name = inOwnDirection(label || id);
      const question = t('connectorsCard.confirmDisconnect', { name });
      if (!(await ctx.confirm(question, { ok: t('disconnect_account'), danger: true }))) return;
      clear();
      try {
        await ctx.qv2.deleteInstance(id);
        endCopies(ctx.copyOf('connection', id));
        await view.reload();
      } catch (failure) {
        say(connectorWhy(failure, t('connectorsCard.errDisconnect', { name })));
      }
    },
    openForm(owner, close) {
      if (openForm && openForm.owner !== owner) openForm.close();
      openForm = { owner, close };
    },
    reload: () => view.reload(),
    connectInApps,
  };

  const search = searchInput(t('connectorsCard.search'), { oninput: chooseAnew });
  const categories = h('div');
  const partial = h('p.muted', { hidden: true }, t('connections_partial'));
  const list = h('ul.panel-rows.conn-list');
  const rows = rowsById<CatalogEntry>(list, (entry) => connectorRow(tab, entry, actions), search);
  const nothing = h('p.empty', { hidden: true });
  const end = h('div');
  const servers = mcpServers(tab, actions);
  const content = h('.ns-stack.conn-wide-gaps', h('div', partial, list, end, nothing), servers.node);

  const view = loadedView(ctx, {
    load: () => ctx.qv2.listConnectors(),
    paint({ connectors, incomplete }) {
      const all = pluginsCatalog.entries(connectors);
      const own = all.filter(
        ({ builtin, provider }) =>
          !builtin && !ELSEWHERE.includes(provider) && !provider.startsWith('composio:'),
      );
      entries = own.toSorted((a, b) => Number(b.instances.length > 0) - Number(a.instances.length > 0));
      texts = new Map(
        entries.map(({ id, label, provider, description, category }) => [
          id,
          [label, provider, description, category].join('\n').toLowerCase(),
        ]),
      );
      partial.hidden = !incomplete;
      rows.show(entries);
      servers.show(all.find(({ provider }) => provider === 'mcp')?.instances ?? []);
      paintCategories();
      narrow();
      return content;
    },
    failed: t('connectorsCard.errLoad'),
  });

  function paintCategories() {
    const counts = new Map<string, number>([['all', entries.length]]);
    for (const entry of entries) {
      const own = pluginsCatalog.category(entry);
      counts.set(own, (counts.get(own) ?? 0) + 1);
    }
    const shown = (['all', ...pluginsCatalog.categories] as const).filter((one) => counts.get(one));
    const choice = choiceButtons({ class: 'conn-categories', name: () => t('plugins_title') }, shown, (one) =>
      button('ghost', `${inOwnDirection(t(`plugins_${one}`))} · ${counts.get(one)}`, () => {
        category = one;
        choice.mark(one);
        chooseAnew();
      }),
    );
    choice.mark(category);
    const focused = [...categories.querySelectorAll('button')].indexOf(
      document.activeElement as HTMLButtonElement,
    );
    fill(categories, choice.node);
    categories.querySelectorAll('button')[focused]?.focus({ preventScroll: true });
  }

  let room = ROWS_AT_ONCE;
  const growing = nearEnd((steps) => {
    room += ROWS_AT_ONCE * steps;
    narrow();
  });

  function chooseAnew() {
    room = ROWS_AT_ONCE;
    narrow();
  }

  /** Filtering only hides rows, so typing stays fast. */
  function narrow() {
    const wanted = search.value.trim().toLowerCase();
    let shown = 0;
    for (const [at, entry] of entries.entries()) {
      const fits =
        (category === 'all' || pluginsCatalog.category(entry) === category) &&
        texts.get(entry.id)!.includes(wanted);
      if (fits) shown++;
      const row = list.children[at] as HTMLElement;
      const isHidden = !fits || shown > room;
      if (row.hidden !== isHidden) row.hidden = isHidden;
    }
    growing.watch(shown > room && end);
    nothing.hidden = shown > 0;
    if (!shown)
      fill(
        nothing,
        wanted
          ? t('connectorsCard.noMatch', { query: inOwnDirection(search.value) })
          : t('connectorsCard.none'),
      );
  }

  return {
    node: h(
      '.ns-stack',
      head(t('connectorsCard.title'), t('connectorsCard.subtitle')),
      h('p.ns-faint', t('plugins_permissions')),
      search,
      categories,
      view.node,
    ),
    load: view.reload,
    place: () => search.value.trim() || (category === 'all' ? '' : t(`plugins_${category}`)),
  };
}
