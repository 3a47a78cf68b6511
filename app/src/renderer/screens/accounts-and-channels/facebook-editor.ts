// The form of a connection to Facebook: its name, its ad accounts, and the agents that may use it.
import { route } from '../../../shared/platform-path.ts';
import { button } from '../../shared/element.ts';
import { joined } from '../../words/figures.ts';
import {
  asNumber,
  asRecord,
  asText,
  badge,
  fill,
  h,
  listIn,
  loadedView,
  searchInput,
} from '../host/index.ts';
import type { Values } from '../../controls/kept-fields.ts';
import { saveOver } from '../../controls/save-over.ts';
import { field, keptGrants } from '../kits/account/index.ts';
import { changeGrants } from '../kits/connections/index.ts';
import type { Tab } from './frame.ts';
import { grantChoice, openSaving } from './parts.ts';
import { t } from './words.ts';

export interface NamedConnection {
  id: string;
  name: string;
  scope: Record<string, unknown>;
  adAccounts: string[];
}

interface Editing {
  one?: NamedConnection;
  /** Reads the connection's current state from the platform. */
  latest(id: string): Promise<NamedConnection | undefined>;
  /** A connection through an MCP server has no ad accounts. */
  isMcp: boolean;
  onSaved(): unknown;
}

const readAdAccount = (entry: unknown) => {
  const { id, name, currency, account_status } = asRecord(entry);
  return {
    id: asText(id),
    name: asText(name) || asText(id),
    currency: asText(currency),
    isActive: asNumber(account_status) === 1,
  };
};

export function connectionEditor(tab: Tab, { one, latest, isMcp, onSaved }: Editing) {
  const { ctx, sharedLists } = tab;
  const name = h('input', {
    dir: 'auto',
    value: one ? fieldsOf(one).name : '',
    placeholder: t('facebookCard.namePlaceholder'),
  });
  const covered = new Set(one?.adAccounts);
  /** The platform takes an empty list of accounts to mean "all", so `isAll` tells "all" from "none" here. */
  const cover: Cover = { covered, isAll: !!one && !covered.size };
  const isNone = () => !isMcp && !cover.isAll && !covered.size;
  /** The connection's id. Once a new connection has one, saving again updates it instead of creating a second. */
  let id = one?.id;
  const missing = new Set(isMcp ? ['agents'] : ['agents', 'accounts']);
  function isRead(part: string) {
    missing.delete(part);
    paintSubmit();
  }
  function paintSubmit() {
    submit.disabled = missing.size > 0 || (!one && isNone());
  }

  function agentsAreRead() {
    isRead('agents');
    return kept;
  }
  const agents = one ? grantChoice(tab, one.id, false, agentsAreRead) : newChoice();
  const accounts = isMcp
    ? undefined
    : adAccountChoice(tab, cover, { whenRead: () => isRead('accounts'), whenChosen: paintSubmit });

  /** The choice of agents for a new connection, which is shared with nobody at first. */
  function newChoice() {
    const picker = keptGrants();
    const view = loadedView(ctx, {
      load: sharedLists.agents,
      paint(all) {
        picker.show({ agents: all }, { agents: new Set(), apps: new Set() }, agentsAreRead());
        return picker.node;
      },
    });
    view.node.classList.add('conn-picker');
    const save = () =>
      changeGrants(ctx, id!, { agents: new Map([...picker.chosen.agents].map((agent) => [agent, true])) });
    return { node: view.node, fields: picker.fields, save };
  }

  /** Merges with the platform's latest values: an ad account that a colleague has removed stays removed. */
  async function saveChanges(own: string) {
    let now = one;
    return saveOver<Values, unknown>(kept, {
      async read(): Promise<Values> {
        now = (await latest(own)) ?? now;
        return now ? fieldsOf(now) : {};
      },
      write(value) {
        const label = String(value.name).trim() || 'Facebook';
        // `covered` is merged with the platform's latest accounts by now. If none is chosen, the old scope stays, since
        // "[]" means all accounts.
        const isKept = isMcp || isNone();
        const scope = isKept ? (now?.scope ?? {}) : { ad_account_ids: [...covered] };
        return ctx.api('PUT', route`/api/connections/instances/${own}`, { label, scope });
      },
      nameOf: (key) => t(key === 'name' ? 'name' : 'facebookCard.accountsAndAgents'),
      sayValue: (key, value) => (key === 'name' ? String(value) : accounts!.say(value)),
      signal: ctx.signal,
    });
  }

  async function save() {
    if (id) {
      if (!(await saveChanges(id))) return false;
    } else {
      const scope = isMcp ? {} : { ad_account_ids: [...covered] };
      const label = name.value.trim() || 'Facebook';
      const made = asRecord(
        await ctx.api('POST', '/api/connections/instances', { provider: 'facebook', label, scope }),
      );
      id = asText(made.id) || asText(asRecord(made.instance).id);
      if (!id) throw new Error('The new connection has no id');
    }
    try {
      await agents.save({ forNobody: isNone() });
    } catch (failure) {
      void onSaved(); // the connection itself was saved, only its agents weren't, so the list has to show it
      throw failure;
    }
    return true;
  }

  const { submit, kept } = openSaving(tab, {
    title: t(one ? 'facebookCard.editConnection' : 'facebookCard.newConnection'),
    body: [
      field(t('name'), name),
      accounts?.node,
      h('strong', t('facebookCard.agentsLabel')),
      agents.node,
      h('p.ns-faint', t('facebookCard.capabilityHint')),
    ],
    save,
    keeps: {
      ...ctx.copyOf('connection', one?.id, route`/api/connections/instances#${one?.id}`),
      fields: { name, ...agents.fields, ...(accounts && { accounts: accounts.field }) },
    },
    failed: t('facebookCard.errSave'),
    onSaved,
  });
}

/** The values as the form shows them: the default name is left empty, and an empty list of accounts means all. */
const fieldsOf = ({ name, adAccounts }: NamedConnection) => ({
  name: name === 'Facebook' ? '' : name,
  accounts: adAccounts.length ? adAccounts.toSorted() : 'all',
});

interface Cover {
  covered: Set<string>;
  /** Covers all ad accounts, including those added later. */
  isAll: boolean;
}

/** Rows are built once; the search only hides those that don't match. */
function adAccountChoice(
  { ctx }: Tab,
  cover: Cover,
  { whenRead, whenChosen }: { whenRead(): void; whenChosen(): void },
) {
  const { covered } = cover;
  const title = h('strong.ns-grow');
  const noneHint = h('p.ns-faint', { role: 'status' }, t('acc_channels_no_ad_account'));
  const search = searchInput(t('facebookCard.searchAccounts'), { oninput: narrow });
  const nothing = h('p.muted', { hidden: true }, t('facebookCard.noAccountMatch'));
  let rows: ReturnType<typeof accountRow>[] = [];

  const view = loadedView(ctx, {
    load: async () =>
      listIn(await ctx.get('/api/connections/facebook/ad-accounts'), 'accounts').map(readAdAccount),
    paint(accounts) {
      rows = accounts.map(accountRow);
      whenRead();
      narrow();
      return accounts.length
        ? h(
            '.conn-accounts',
            rows.map(({ row }) => row),
            nothing,
          )
        : h('p.muted', t('facebookCard.noAdAccounts'));
    },
    failed: t('acc_channels_ad_accounts_failed'),
  });

  function accountRow({ id, name, currency, isActive }: ReturnType<typeof readAdAccount>) {
    const box = h('input', { type: 'checkbox', checked: covered.has(id) });
    box.onchange = () => {
      covered[box.checked ? 'add' : 'delete'](id);
      cover.isAll = false;
      paintTitle();
    };
    const state = isActive
      ? badge(t('facebookCard.accountActive'), 'ok')
      : badge(t('facebookCard.accountInactive'));
    const row = h(
      'label.list-row',
      box,
      h('span.meta', h('span.name', h('bdi', name)), h('span.sub', h('bdi', joined(id, currency)))),
      state,
    );
    return { id, name, text: `${name.toLowerCase()}\n${id}`, row, box };
  }

  function narrow() {
    const wanted = search.value.trim().toLowerCase();
    let shown = 0;
    for (const { text, row } of rows) {
      const fits = text.includes(wanted);
      if (row.hidden === fits) row.hidden = !fits;
      if (fits) shown++;
    }
    nothing.hidden = shown > 0;
  }

  function paintTitle() {
    fill(
      title,
      cover.isAll
        ? t('facebookCard.adAccountsAll')
        : t('facebookCard.adAccountsSelected', { count: covered.size }),
    );
    const isNone = !cover.isAll && !covered.size;
    noneHint.style.visibility = isNone ? '' : 'hidden'; // an invisible hint keeps its space
    whenChosen();
  }

  function allowAll() {
    covered.clear();
    cover.isAll = true;
    for (const { box } of rows) box.checked = false;
    paintTitle();
  }

  function set(ids: unknown) {
    covered.clear();
    cover.isAll = !Array.isArray(ids);
    for (const id of cover.isAll ? [] : (ids as string[])) covered.add(id);
    for (const { id, box } of rows) box.checked = covered.has(id);
    queueMicrotask(paintTitle); // not at once: `set` may run while the dialog's other parts are still being built
  }

  queueMicrotask(paintTitle);
  const node = h(
    '.ns-stack',
    h('.ns-row', title, button('tiny-btn', t('facebookCard.allAdAccounts'), allowAll)),
    search,
    view.node,
    noneHint,
  );
  const nameOf = (id: string) => rows.find((row) => row.id === id)?.name ?? id;
  const say = (ids: unknown) =>
    Array.isArray(ids) ? ids.map(nameOf).join(', ') || '–' : t('facebookCard.allAdAccounts');
  return { node, say, field: { get: () => (cover.isAll ? 'all' : [...covered].sort()), set } };
}
