// What all views of the screen share: its state, the owner's rights, and the ways from view to view.
import { isEqual } from '../../shared/is-equal.ts';
import { localDay } from '../../../shared/zoned-time.ts';
import { reportLateFailure } from '../../controls/late-failures.ts';
import { download, makingPart, toast, type MakingContext } from '../kits/making/index.ts';
import { storedEditor } from './editor/stored-editor.ts';
import { errorWords } from './errors.ts';
import { PAGE } from './list/query.ts';
import { openedContract } from './opened-contract.ts';
import { openPictures } from './pages/page-pictures.ts';
import type { Contract } from './records.ts';
import { contractsApi } from './routes.ts';
import { keepLayout, startState, type Tab } from './shell-state.ts';
import { t } from './words.ts';

export type Shell = ReturnType<typeof openShell>;

const rights: Record<string, { edit?: true; send?: true; admin?: true }> = {
  owner: { edit: true, send: true, admin: true },
  admin: { edit: true, send: true, admin: true },
  editor: { edit: true },
  sender: { send: true },
};

/** `draw` makes the screen show the current state. */
export function openShell(ctx: MakingContext, draw: () => void) {
  const state = startState();
  const own = actionsOfView(ctx, ctx.host.title);
  const { api, fail } = own;
  const beginList = ctx.newest();

  const workspace = () => state.workspaces.find(({ id }) => id === state.wid);
  const can = (right: 'edit' | 'send' | 'admin') => !!rights[workspace()?.access_role ?? '']?.[right];

  function listQuery(offset = 0) {
    const { archived, status, search, filters } = state;
    return { archived, status, query: search, ...filters, today: localDay(), offset };
  }

  /** The query whose contracts the list shows. */
  let listed: ReturnType<typeof listQuery> | undefined;
  /** Reads the first page of contracts, and as many further ones as the owner has loaded for the same query. */
  async function readList(wid: string) {
    const query = listQuery();
    const items: Contract[] = [];
    for (;;) {
      const page = await api.contracts(wid, { ...query, offset: items.length });
      items.push(...page);
      const more = page.length === PAGE;
      if (!more || !isEqual(listed, query) || items.length >= state.items.length)
        return { items, more, query };
    }
  }

  /** Reads the contracts, the templates, and how many contracts there are of each status. */
  async function reload() {
    const { wid } = state;
    if (!wid) return;
    const isWanted = beginList();
    state.listError = undefined;
    try {
      const [{ items, more, query }, templates, stats] = await Promise.all([
        readList(wid),
        api.templates(wid, state.templateArchived),
        api.stats(wid),
      ]);
      if (!isWanted()) return;
      listed = query;
      Object.assign(state, { items, templates, stats, more });
      if (state.selecting === 'evidence') {
        const isDone = new Set(items.filter(({ status }) => status === 'completed').map(({ id }) => id));
        state.chosen = new Set([...state.chosen].filter((id) => isDone.has(id)));
      }
    } catch (failure) {
      if (!isWanted()) return;
      state.listError = failure;
    }
    state.loading = false;
    draw();
  }

  function chooseWorkspace(wid: string) {
    endSelection();
    contract.close();
    Object.assign(state, {
      wid,
      tab: wid ? 'contracts' : 'settings',
      screen: 'list',
      items: [],
      stats: {},
      templates: [],
      loading: true,
    });
    draw();
    void reload();
  }

  function endSelection() {
    state.selecting = '';
    state.chosen = new Set();
  }

  function goTab(tab: Tab) {
    endSelection();
    contract.close();
    Object.assign(state, { tab, screen: 'list' });
    draw();
    if (tab === 'contracts' || tab === 'templates') void reload();
  }

  const contract = openedContract({ ctx, api, state, draw, fail, canSend: () => can('send'), endSelection });
  const place = storedEditor(ctx, state, draw);

  function leaveDetail() {
    const id = state.detail?.id;
    for (const key of state.folds.keys()) if (key.startsWith(`${id} `)) state.folds.delete(key);
    if (id) state.viewed.delete(id);
    contract.close();
    Object.assign(state, { screen: 'list' });
    draw();
    void reload();
  }

  return {
    ...own,
    state,
    /** The functions with which the current view reads its data. "Refresh" calls them. */
    readings: new Set<() => unknown>(),
    pictures: openPictures(api.pagePicture),
    workspace,
    canEdit: () => can('edit'),
    canSend: () => can('send'),
    canAdmin: () => can('admin'),
    draw,
    listQuery,
    reload,
    chooseWorkspace,
    goTab,
    endSelection,
    leaveDetail,
    ...contract,
    ...place,
    setLayout(view: 'table' | 'cards') {
      state.view = view;
      keepLayout(view);
      draw();
    },

    notice(text: string) {
      state.notice = text;
      draw();
    },
  };
}

/**
 * Makes a shell for one view. It shares its state with the screen's shell, but has requests of its own: if a change
 * fails after the owner has left this view, the message contains `title`.
 */
export function shellForView(
  screen: Shell,
  title: () => string,
  why = errorWords,
): { shell: Shell; leave(): void } {
  const { ctx, leave } = makingPart(screen.ctx, { title, why });
  const own = actionsOfView(ctx, title, why);
  const shell: Shell = {
    ...screen,
    ...own,
    send: (draft, days, reminders, whenSent) => screen.send(draft, days, reminders, whenSent, own),
  };
  return { shell, leave };
}

/** The actions of one view. If a change fails after the owner has left the view, a toast says so and names it. */
function actionsOfView(ctx: MakingContext, title: () => string, why = errorWords) {
  const api = contractsApi(ctx);
  const fail = (failure: unknown) => void (ctx.alive && toast(why(failure), 'error'));
  /** Says that a file wasn't saved, also after the view was left. `api` itself reports only failed changes then. */
  const notSaved = (failure: unknown) =>
    ctx.alive ? fail(failure) : reportLateFailure(title(), why(failure), failure);

  return {
    ctx,
    api,
    fail,
    /** Runs `work`. If it fails, tells the owner and returns false. */
    async attempt(work: () => Promise<unknown>): Promise<boolean> {
      try {
        await work();
        return true;
      } catch (failure) {
        fail(failure);
        return false;
      }
    },
    /** Downloads a file from the platform to a place that the owner chooses. */
    async save(path: string, name: string, body?: unknown) {
      try {
        if (await api.saveFile(path, name, body)) toast(t('Saved'), 'ok');
      } catch (failure) {
        notSaved(failure);
      }
    },
    /** Saves one of the platform's tables, in which signers' texts must not run as a spreadsheet's formulas. */
    async saveTable(path: string, name: string) {
      try {
        const [table, { platformCsv }] = await Promise.all([
          api.table(path),
          import('../../shared/platform-csv.ts'),
        ]);
        if (await download(platformCsv(table), name)) toast(t('Saved'), 'ok');
      } catch (failure) {
        notSaved(failure);
      }
    },
  };
}
