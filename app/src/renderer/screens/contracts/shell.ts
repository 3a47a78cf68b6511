// The screen's one state, who may do what, and which view is in front. All views get this.
import { download, toast, type MakingContext } from '../kits/making/index.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { earlierWork, endWork, noteWork } from './editor/held-work.ts';
import { isDirty, type Editor } from './editor/state.ts';
import { errorWords, mayHaveBeenDone } from './errors.ts';
import { EMPTY_FILTERS, PAGE, type Filters } from './list/query.ts';
import { openPictures } from './pages/page-pictures.ts';
import { today } from './dates.ts';
import type { Contract, Template, Workspace } from './records.ts';
import { contractsApi } from './routes.ts';
import { isActive } from './tables.ts';
import { t } from './words.ts';

export type Tab =
  | 'contracts'
  | 'templates'
  | 'lifecycle'
  | 'work_queue'
  | 'process_report'
  | 'contacts'
  | 'clauses'
  | 'option_lists'
  | 'team'
  | 'integrations'
  | 'settings';

const LAYOUT = 'qve2_contracts_view';
const EDITOR = 'editor';

export interface OpenOptions {
  /** Asks for the signing links that are missing. */
  share?: boolean;
  /** Those that are known already, by recipient. */
  links?: Record<string, string>;
}

function startState() {
  return {
    /** Nothing until the platform has said it. */
    enabled: undefined as boolean | undefined,
    workspaces: [] as Workspace[],
    businesses: [] as { id: string; name: string }[],
    wid: '',
    tab: 'contracts' as Tab,
    screen: 'list' as 'list' | 'detail' | 'editor',

    status: '',
    archived: false,
    search: '',
    filters: EMPTY_FILTERS as Filters,
    items: [] as Contract[],
    stats: {} as Record<string, number>,
    more: false,
    loading: true,
    listError: undefined as unknown,
    view: storedChoice(LAYOUT) === 'cards' ? 'cards' : 'table',
    /** One of them is on, and its choice by id. */
    selecting: '' as '' | 'bulk' | 'evidence',
    chosen: new Set<string>(),

    templates: [] as Template[],
    templateArchived: false,
    templateSearch: '',

    detail: undefined as Contract | undefined,
    /** By contract and recipient: all contracts of one template have the same recipients. Never stored. */
    shareLinks: new Map<string, string>(),
    sendConfirm: false,
    editor: undefined as Editor | undefined,
    /** The line under the head; it stays until it is closed or another takes its place. */
    notice: '',
  };
}

export type Shell = ReturnType<typeof openShell>;

const rights: Record<string, { edit?: true; send?: true; admin?: true }> = {
  owner: { edit: true, send: true, admin: true },
  admin: { edit: true, send: true, admin: true },
  editor: { edit: true },
  sender: { send: true },
};

/** `draw` brings what is shown up to date with the state. */
export function openShell(ctx: MakingContext, draw: () => void) {
  const state = startState();
  const api = contractsApi(ctx);
  const beginList = ctx.newest();
  const beginOpening = ctx.newest();
  const beginRefresh = ctx.newest();

  const workspace = () => state.workspaces.find(({ id }) => id === state.wid);
  const can = (right: 'edit' | 'send' | 'admin') => !!rights[workspace()?.access_role ?? '']?.[right];
  const fail = (failure: unknown) => toast(errorWords(failure), 'error');

  function listQuery(offset = 0) {
    const { archived, status, search, filters } = state;
    return { archived, status, query: search, ...filters, today: today(), offset };
  }

  /** The first page, the templates and the counts, together. */
  async function reload() {
    const { wid } = state;
    if (!wid) return;
    const isWanted = beginList();
    state.listError = undefined;
    try {
      const [items, templates, stats] = await Promise.all([
        api.contracts(wid, listQuery()),
        api.templates(wid, state.templateArchived),
        api.stats(wid),
      ]);
      if (!isWanted()) return;
      Object.assign(state, { items, templates, stats, more: items.length === PAGE });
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
    Object.assign(state, {
      wid,
      tab: wid ? 'contracts' : 'settings',
      screen: 'list',
      detail: undefined,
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
    forgetLinks();
    beginOpening(); // a contract that is still on its way isn't wanted any more
    Object.assign(state, { tab, screen: 'list', detail: undefined });
    draw();
    if (tab === 'contracts' || tab === 'templates') void reload();
  }

  // ---- one contract

  const forgetLinks = () => state.shareLinks.clear();
  const linkKey = (contract: string, recipient: string) => `${contract} ${recipient}`;
  const linkOf = (contract: string, recipient: string) => state.shareLinks.get(linkKey(contract, recipient));
  const keepLink = (contract: string, recipient: string, link: string) =>
    void state.shareLinks.set(linkKey(contract, recipient), link);

  async function openDetail(id: string, { share, links = {} }: OpenOptions = {}) {
    const isWanted = beginOpening();
    let contract: Contract;
    try {
      contract = await api.contract(id);
    } catch (failure) {
      if (isWanted()) fail(failure);
      return;
    }
    if (!isWanted()) return;
    const { workspace_id } = contract;
    const isElsewhere = workspace_id !== state.wid && state.workspaces.some((one) => one.id === workspace_id);
    if (isElsewhere) {
      endSelection();
      Object.assign(state, { wid: workspace_id, items: [], stats: {}, templates: [] });
    }
    if (state.detail?.id !== id) {
      state.sendConfirm = false;
      forgetLinks();
    }
    for (const [recipient, link] of Object.entries(links)) keepLink(id, recipient, link);
    Object.assign(state, { detail: contract, screen: 'detail' });
    draw();
    if (share) await createMissingLinks();
  }

  /**
   * Sends a draft and shows it with its links. Without an answer nobody knows whether it has left, so that it is read
   * before it is called failed. `whenSent` runs before it is shown.
   */
  async function send(
    { id, revision }: { id: string; revision: number },
    days: number,
    reminders: number,
    whenSent = () => {},
  ) {
    let links: Record<string, string> = {};
    try {
      const answer = await api.send(id, revision, days, reminders);
      if (answer.workspace_id === state.wid) links = answer.links;
    } catch (failure) {
      const now = mayHaveBeenDone(failure) ? await api.contract(id).catch(() => undefined) : undefined;
      if (!now || now.status === 'draft') return fail(failure);
    }
    state.sendConfirm = false;
    whenSent();
    await openDetail(id, { links, share: true });
  }

  /** The same contract again; what comes too late or fails changes nothing. */
  async function refreshDetail() {
    const shown = state.screen === 'detail' ? state.detail : undefined;
    if (!shown) return;
    const isWanted = beginRefresh();
    const contract = await api.contract(shown.id).catch(() => undefined);
    if (!contract || !isWanted() || state.screen !== 'detail' || state.detail?.id !== contract.id) return;
    state.detail = contract;
    draw();
  }

  async function createMissingLinks() {
    const contract = state.detail;
    if (!contract || !can('send') || !isActive(contract)) return;
    try {
      for (const { id, role } of contract.spec.recipients) {
        if (role === 'cc' || id in contract.signatures || linkOf(contract.id, id)) continue;
        const link = await api.signingLink(contract.id, id, false);
        if (!ctx.alive || state.detail?.id !== contract.id) return;
        keepLink(contract.id, id, link);
      }
    } catch (failure) {
      if (ctx.alive && state.detail?.id === contract.id) fail(failure);
    }
    draw();
  }

  function leaveDetail() {
    forgetLinks();
    Object.assign(state, { screen: 'list', detail: undefined });
    draw();
    void reload();
  }

  // ---- the editor's place

  /** Unsaved edits wait here, for this business, until the owner comes back to them. */
  function noteEditor(editor: Editor) {
    const waiting = ctx.cached<Editor>(EDITOR);
    if (!ctx.alive && waiting && waiting !== editor) return; // another has taken its place
    ctx.keep(EDITOR, isDirty(editor) ? editor : undefined);
    noteWork(ctx, editor);
  }

  /** What it held is saved, or may go. */
  function endEditor() {
    const { editor } = state;
    state.editor = undefined;
    if (!editor || ctx.cached(EDITOR) !== editor) return;
    endWork(ctx);
    ctx.keep(EDITOR, undefined);
  }

  function showEditor(editor: Editor) {
    if (state.editor !== editor) endEditor();
    Object.assign(state, { editor, screen: 'editor', wid: editor.wid, detail: undefined });
    draw();
  }

  /** Asks before unsaved edits are lost. True when there are none, or they may go. */
  async function mayLeaveEditor(): Promise<boolean> {
    const { editor } = state;
    if (!editor || !isDirty(editor)) return true;
    const back = t('Back to contracts');
    return !!(await ctx.confirmDo(back, t('Leaving will discard unsaved edits.'), back));
  }

  return {
    ctx,
    api,
    state,
    /** What the view in front reads by itself, for "Refresh". */
    readings: new Set<() => unknown>(),
    pictures: openPictures(api.pagePicture),
    workspace,
    canEdit: () => can('edit'),
    canSend: () => can('send'),
    canAdmin: () => can('admin'),
    draw,
    fail,
    listQuery,
    reload,
    chooseWorkspace,
    goTab,
    endSelection,
    openDetail,
    send,
    refreshDetail,
    leaveDetail,
    linkOf,
    keepLink,
    showEditor,
    endEditor,
    noteEditor,
    mayLeaveEditor,
    /** The edited contract that was left behind. */
    waitingEditor: () => ctx.cached<Editor>(EDITOR) ?? earlierWork(ctx),
    setLayout(view: 'table' | 'cards') {
      state.view = view;
      storeChoice(LAYOUT, view);
      draw();
    },

    notice(text: string) {
      state.notice = text;
      draw();
    },
    /** Saves one of the platform's files where the owner says. */
    async save(path: string, name: string, body?: unknown) {
      try {
        if (await api.saveFile(path, name, body)) toast(t('Saved'), 'ok');
      } catch (failure) {
        fail(failure);
      }
    },
    /** One of the platform's tables. It holds what signers have written, which a spreadsheet must not run. */
    async saveTable(path: string, name: string) {
      try {
        const [table, { platformCsv }] = await Promise.all([
          api.table(path),
          import('../../shared/platform-csv.ts'),
        ]);
        if (await download(platformCsv(table), name)) toast(t('Saved'), 'ok');
      } catch (failure) {
        fail(failure);
      }
    },
    /** Does something and tells a failure; false then. */
    async attempt(work: () => Promise<unknown>): Promise<boolean> {
      try {
        await work();
        return true;
      } catch (failure) {
        if (ctx.alive) fail(failure);
        return false;
      }
    },
  };
}
