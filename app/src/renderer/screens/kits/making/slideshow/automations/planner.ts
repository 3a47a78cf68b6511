// What the parts of the automations view share: the draft in the form, the saved automations, and their runs.
import { route } from '../../../../../../shared/platform-path.ts';
import { saveOver } from '../../../../../controls/save-over.ts';
import { copiesIn, endCopies, isSame, openCopy } from '../../../../../controls/working-copy.ts';
import { isUnanswered } from '../../../../../shared/unanswered.ts';
import { listeners } from '../../../../../shared/listeners.ts';
import type { MakingContext } from '../../context.ts';
import { detailText, refusalOf } from '../../generation.ts';
import { asText, errorText, mayReplace, openOrder } from '../../../../host/index.ts';
import type { HistoryItem } from '../records.ts';
import { slideshowRoutes } from '../routes.ts';
import { t } from '../words.ts';
import { configurationOf } from './configuration.ts';
import {
  cardOf,
  draftIn,
  draftOf,
  fieldsOf,
  newDraft,
  phoneOf,
  requestOf,
  settingsIn,
  whatIsMissing,
  writtenIn,
  type Draft,
  type Fields,
} from './draft.ts';
import type { Automation, Readiness } from './records.ts';
import { automationRoutes } from './routes.ts';
import { shownRuns } from './runs.ts';

const POLL_MS = 15_000;
const HISTORY_PAGES = 4;
const HISTORY_PAGE = 50;

export type Planner = ReturnType<typeof openPlanner>;

/** The outcome of an action, such as saving or duplicating an automation. */
interface Done {
  /** Tells the owner of the success. */
  message?: string;
  /** The duplicate that was made, and what the form contained when the owner asked for this duplicate. */
  copied?: { copy: Automation; over: string };
}

export function openPlanner(ctx: MakingContext) {
  const language = ctx.lang === 'he' ? 'he' : 'en';
  const routes = automationRoutes(ctx);
  const { history } = slideshowRoutes(ctx);
  const painters = listeners();
  const beginList = ctx.newest();
  /**
   * The automation in the form, which is still there when the owner comes back to the screen. `stored` is the draft as
   * it was last loaded or saved.
   */
  const begun = ctx.host.begun('automation', {
    draft: undefined as unknown as Draft,
    stored: newDraft(language),
  });
  let copy = openOwn(begun.draft?.id);
  begun.draft ??= begunIn('');
  ctx.onLeave(() => copy.leave());
  function openOwn(id = '') {
    return openCopy(
      ctx.host.copyOf('automation', id, route`/api/slideshow-automations#${id}`),
      fieldsOf(begun.stored),
    );
  }
  function begunIn(id: string) {
    return draftIn(copy.value(), id);
  }
  /** Stores the owner's unsaved changes to the form, so that they outlast the window. */
  function keep() {
    const { draft, stored } = begun;
    if (!state.readiness && !state.loadFailure) return; // before the first load, proposed values would count as changes
    if (copy.place.id !== ctx.host.copyOf('automation', draft.id).id) {
      copy.end();
      copy.leave();
      copy = openOwn(draft.id);
    }
    copy.mergeRecord(fieldsOf(stored));
    copy.change(fieldsOf(draft));
  }
  const state = {
    get draft() {
      return begun.draft;
    },
    set draft(draft) {
      begun.draft = draft;
    },
    readiness: undefined as Readiness | undefined,
    automations: [] as Automation[],
    loadFailure: undefined as unknown,
    slideshows: [] as HistoryItem[],
    isLoadingSlideshows: true,
    slideshowsFailure: undefined as unknown,
    /** The slideshow whose settings are being read, and the one whose settings stand in the form. */
    loadingId: '',
    loadedId: '',
    isBusy: false,
    message: '',
    isTrouble: false,
  };
  function paint() {
    if (!ctx.alive) return;
    keep();
    painters.tell();
  }

  function say(message: string, isTrouble = false) {
    Object.assign(state, { message, isTrouble });
    paint();
  }
  /** The platform's own words for a failure, if any. If no answer came, says that the change may have been made. */
  const reasonOf = (failure: unknown, isChange = true) =>
    detailText(failure) ||
    asText(refusalOf(failure).data.error) ||
    (isChange && isUnanswered(failure) ? t('cr_gr_au_unknown_outcome') : errorText(failure));

  function take(automations: Automation[]) {
    state.automations = automations;
    runs.take(automations);
  }

  async function readList() {
    const isWanted = beginList();
    const [readiness, automations] = await Promise.all([routes.readiness(), routes.list()]);
    if (!isWanted()) return;
    const { draft, readiness: earlier } = state;
    Object.assign(state, { readiness, loadFailure: undefined });
    take(automations);
    /** Preselects a phone or an account. What the owner has chosen stays, even if the app was restarted since. */
    function propose(proposed: Partial<Draft>) {
      Object.assign(begun.stored, proposed);
      const value = draftIn(copy.mergeRecord(fieldsOf(begun.stored)), draft.id);
      const kept = Object.entries(value).filter(([key]) => key in proposed);
      Object.assign(draft, Object.fromEntries(kept));
    }
    if (!earlier && !phoneOf(begun.stored)) propose({ verifiedPhone: readiness.verifiedPhones[0] ?? '' });
    const usable = readiness.accounts.find(({ isUsable }) => isUsable);
    if (usable && !draft.isProposed) propose({ destinations: [usable.id], isProposed: true });
    if (!earlier) goOnEditing();
  }
  /** After a restart, opens the saved automation that the owner was changing. */
  function goOnEditing() {
    if (state.draft.id || !isSame(fieldsOf(state.draft), fieldsOf(begun.stored))) return;
    const begunOn = copiesIn((id) => ctx.host.copyOf('automation', id), ctx.onLeave).ids();
    const item = state.automations.find(({ id }) => begunOn.includes(id));
    if (item) edit(item);
  }
  async function load() {
    await readList().catch((failure: unknown) => void (state.loadFailure = failure));
    paint();
  }

  async function loadSlideshows() {
    Object.assign(state, { isLoadingSlideshows: true, slideshowsFailure: undefined, slideshows: [] });
    paint();
    try {
      let before: string | undefined;
      for (let page = 0; page < HISTORY_PAGES; page++) {
        const { items, hasMore, next } = await history(before, HISTORY_PAGE);
        state.slideshows = [...state.slideshows, ...items];
        if (!hasMore || !next) break;
        before = next;
      }
    } catch (failure) {
      state.slideshowsFailure = failure;
    }
    state.isLoadingSlideshows = false;
    follow(); // an automation of the older kind takes its settings from one of these slideshows
    paint();
  }

  const runs = shownRuns(routes, { changed: paint, fail: (failure) => say(reasonOf(failure, false), true) });

  /** Allows one change at a time, even if the screen is left and opened again, so that the owner doesn't save twice. */
  const order = openOrder<Done>(ctx.host, 'automation', {
    changed: paint,
    done: ({ message = '', copied }) => void (settled = settle(message, false, copied)),
    failed: (failure) => void (settled = settle(reasonOf(failure), true)),
  });
  /**
   * Resolves when the list of automations has been read again after the last change: true if the form now shows a
   * duplicate that was just made.
   */
  let settled: Promise<boolean> | undefined;
  state.isBusy = order.isUnderWay();
  async function change(act: () => Promise<Done | void>): Promise<boolean> {
    if (state.isBusy) return false;
    state.isBusy = true;
    settled = undefined;
    say('');
    await order.place(async () => (await act()) ?? {});
    return (await settled) ?? false;
  }
  /** Reads the automations again, also after a failure: the change may have been made and only its answer lost. */
  async function settle(message: string, isTrouble: boolean, copied?: Done['copied']) {
    say(message, isTrouble);
    await load();
    follow();
    state.isBusy = false;
    const isOpen = !!copied && editCopy(copied);
    paint();
    return isOpen;
  }

  const edited = () => state.automations.find(({ id }) => id === state.draft.id);
  const storedAs = (item: Automation) => {
    const source = state.slideshows.find(({ id }) => id === item.sourceId);
    return draftOf(item, source, state.readiness?.verifiedPhones ?? [], language);
  };
  /** Updates the form with what others have saved, except in fields that the owner has changed. */
  function follow(item = edited()) {
    if (!item || !state.readiness) return;
    const stored = storedAs(item);
    if (isSame(fieldsOf(stored), fieldsOf(begun.stored))) return;
    keep();
    begun.stored = stored;
    copy.mergeRecord(fieldsOf(stored));
    state.draft = begunIn(item.id);
  }

  /** Whether a note of a saved automation was written but not saved with its button. */
  const hasLooseNote = ({ id, note, notes }: Draft) =>
    !!id && (!!note.trim() || !!edited()?.notes.some((one) => (notes.get(one.id) ?? one.text) !== one.text));

  const allIn = (draft: Draft) => JSON.stringify({ ...draft, notes: [...draft.notes] });

  /** Asks before unsaved work in the form is replaced. Returns false if the owner keeps the unsaved work. */
  const mayFill = async (replacedIn = writtenIn) => {
    const { draft } = state;
    const isStored = replacedIn(draft) === replacedIn(begun.stored) && !hasLooseNote(draft);
    return isStored || mayReplace(draft.name || t('cr_gr_au_title'));
  };
  function fill(draft: Draft, stored = draft) {
    state.draft = draft;
    begun.stored = structuredClone(stored);
  }

  /** Saves the edited automation. All settings are sent, so others' changes are read first and kept. */
  async function saveEdited(id: string): Promise<Draft | undefined> {
    const own = copy;
    // notes aren't sent here: each is saved with its own button
    const isSent = (field: string) => field !== 'note' && !field.startsWith('notes/');
    const unsent = () => Object.entries(fieldsOf(begun.stored)).filter(([field]) => !isSent(field));
    const storedOf = (fields: Fields): Fields => ({ ...fields, ...Object.fromEntries(unsent()) });
    const saved = await saveOver(
      {
        ...own,
        clashes: () => own.clashes().filter(isSent),
        saved: (fields) => own.saved(storedOf(fields)),
      },
      {
        async read() {
          const item = (await routes.list()).find((one) => one.id === id);
          if (item) follow(item);
          return fieldsOf(begun.stored);
        },
        write(fields) {
          if (state.draft.id === id) state.draft = draftIn(fields, id);
          return routes.change(id, requestOf(draftIn(fields, id)));
        },
        nameOf: cardOf,
        signal: ctx.host.signal,
      },
    );
    if (state.draft.id === id) state.draft = begunIn(id);
    return saved && draftIn(storedOf(saved.value), id);
  }

  const save = () =>
    change(async () => {
      const before = state.draft;
      const { id, note } = before;
      const written = id ? await saveEdited(id) : structuredClone(before);
      if (!written) return;
      if (!id) await routes.create(requestOf(before), note);
      const { draft } = state;
      // if the form holds another automation by now, it stays as it is
      if (id ? draft.id !== id : draft !== before)
        return { message: t(id ? 'cr_gr_au_updated' : 'cr_gr_au_saved') };
      const sent = (begun.stored = { ...written, startsNow: false, note: '' });
      draft.startsNow = false;
      const isChangedSince = writtenIn({ ...draft, note: '' }) !== writtenIn(sent);
      // with changes or notes still unsaved, the form keeps the id: the next save mustn't create another automation
      if (id && (isChangedSince || hasLooseNote(draft))) return { message: t('cr_gr_au_updated') };
      Object.assign(draft, { id: '', notes: new Map() });
      if (draft.note === note) draft.note = ''; // else the owner has begun another note
      return { message: t(id ? 'cr_gr_au_updated' : 'cr_gr_au_saved') };
    });

  /** Opens an automation in the form. Returns whether the automation is in the form now. */
  async function startEdit(item: Automation): Promise<boolean> {
    if (!(await mayFill())) return false;
    edit(item);
    return true;
  }
  function edit(item: Automation) {
    copy.end(); // the owner has agreed to drop what the form held
    copy.leave();
    fill(storedAs(item));
    copy = openOwn(item.id);
    state.draft = begunIn(item.id);
    say('');
  }
  /** Shows the saved state, after the owner has discarded their changes. */
  function discard() {
    state.draft = begunIn(state.draft.id);
    paint();
  }
  /** Ends the editing. The form keeps its content, and saving the form then creates a new automation. */
  function leaveEdit() {
    Object.assign(state.draft, { id: '', startsNow: false, note: '', notes: new Map() });
    say('');
  }

  /** Returns whether the slideshow's settings are in the form now. */
  async function loadSettings(listed: HistoryItem): Promise<boolean> {
    if (state.loadingId || !(await mayFill(settingsIn))) return false;
    const before = settingsIn(state.draft);
    state.loadingId = listed.id;
    say('');
    const whole = await slideshowRoutes(ctx)
      .historyItem(listed.id)
      .catch(() => (Object.keys(listed.saved).length ? listed : undefined));
    state.loadingId = '';
    // the owner may have gone on writing
    if (whole && settingsIn(state.draft) !== before && !(await mayFill(settingsIn))) {
      paint();
      return false;
    }
    if (whole) {
      const configuration = configurationOf(whole, language);
      leaveEdit();
      fill({ ...state.draft, configuration }, { ...begun.stored, configuration });
      state.loadedId = listed.id;
    }
    say(t(whole ? 'cr_gr_au_loaded_note' : 'cr_gr_au_load_failed'), !whole);
    return !!whole;
  }

  const addNote = () =>
    change(async () => {
      const { draft } = state;
      const { note } = draft;
      const { id, text } = await routes.addNote(draft.id, note);
      draft.notes.set(id, text || note);
      if (draft.note === note) draft.note = '';
      return { message: t('cr_gr_au_note_added') };
    });
  const saveNote = (id: string) =>
    change(async () => {
      const { draft } = state;
      const { text } = await routes.changeNote(draft.id, id, draft.notes.get(id) ?? '');
      if (text) draft.notes.set(id, text);
      return { message: t('cr_gr_au_note_updated') };
    });
  const deleteNote = (id: string) =>
    change(async () => {
      await routes.deleteNote(state.draft.id, id);
      state.draft.notes.delete(id);
      return { message: t('cr_gr_au_note_removed') };
    });

  const runNow = ({ id }: Automation) =>
    change(async () => {
      await routes.runNow(id);
      return { message: t('cr_gr_au_run_started') };
    });
  const setActive = ({ id }: Automation, isActive: boolean) =>
    change(async () => void (await routes.setActive(id, isActive)));
  async function remove({ id, name }: Automation) {
    const word = t('cr_gr_au_delete');
    if (!(await ctx.confirmDo(word, name, word))) return;
    await change(async () => {
      await routes.delete(id);
      endCopies(ctx.host.copyOf('automation', id));
      if (state.draft.id === id) leaveEdit();
    });
  }
  /** Duplicates the automation. Returns whether the duplicate is in the form now. */
  async function duplicate({ id }: Automation): Promise<boolean> {
    if (!(await mayFill())) return false;
    const over = allIn(state.draft);
    return change(async () => ({ copied: { copy: await routes.duplicate(id), over } }));
  }
  /** Opens the duplicate in the form, unless the owner has changed the form since. The list shows it in any case. */
  function editCopy({ copy, over }: NonNullable<Done['copied']>) {
    if (!ctx.alive || allIn(state.draft) !== over) return false;
    edit(state.automations.find(({ id }) => id === copy.id) ?? copy);
    say(t('cr_gr_au_duplicated'));
    return true;
  }

  /** Reads the list of automations again in the background. A failure is ignored. */
  async function poll() {
    const isFirstRead = !state.readiness && !state.loadFailure;
    if (state.isBusy || isFirstRead) return;
    const isWanted = beginList();
    const automations = await routes.list().catch(() => undefined);
    if (!automations || !isWanted()) return;
    take(automations);
    if (!state.isBusy) follow();
    paint();
  }

  return {
    ctx,
    routes,
    state,
    paint,
    keep,
    copy: () => copy,
    discard,
    onPaint: painters.add,
    say,
    reasonOf,
    load,
    loadSlideshows,
    edited,
    missing: () => whatIsMissing(state.draft, state.readiness),
    save,
    startEdit,
    leaveEdit,
    loadSettings,
    addNote,
    saveNote,
    deleteNote,
    runNow,
    setActive,
    remove,
    duplicate,
    runs,
    start() {
      void load();
      void loadSlideshows();
      ctx.every(POLL_MS, poll);
    },
  };
}
