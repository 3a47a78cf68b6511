// What the parts of the automations view share: the automation being written, those that are saved, and their runs.
import { isUnanswered } from '../../../../../shared/unanswered.ts';
import { localTimeZone } from '../../../../../../shared/zoned-time.ts';
import { listeners } from '../../../../../shared/listeners.ts';
import type { MakingContext } from '../../context.ts';
import { detailText, refusalOf } from '../../generation.ts';
import { asText, errorText } from '../../../../host/index.ts';
import type { HistoryItem } from '../records.ts';
import { slideshowRoutes } from '../routes.ts';
import { t, type WordKeyOf } from '../words.ts';
import { configurationOf, defaultConfiguration, varies } from './configuration.ts';
import { readPublishOptions, type Automation, type Readiness, type Run } from './records.ts';
import { automationRoutes, type AutomationRequest } from './routes.ts';
import { intervalOf, minutesOf, type Unit } from './schedule.ts';

const POLL_MS = 15_000;
const HISTORY_PAGES = 4;
const HISTORY_PAGE = 50;

export type Planner = ReturnType<typeof openPlanner>;

/** The runs of one automation, as far as they were asked for. */
export interface ShownRuns {
  runs?: Run[];
  total: number;
  isLoading: boolean;
  isOpen: boolean;
}

const newDraft = (language: string) => ({
  /** Of the automation that is edited; empty for a new one. */
  id: '',
  configuration: defaultConfiguration(language),
  name: t('cr_gr_au_default_name'),
  every: 1,
  unit: 'days' as Unit,
  startsNow: false,
  /** Who approves; empty while it is the other phone, as typed. */
  verifiedPhone: '',
  otherPhone: '',
  destinations: [] as string[],
  /** One was proposed: from then on none is a choice too. */
  isProposed: false,
  publish: readPublishOptions(),
  timezone: localTimeZone(),
  note: '',
  /** What the owner has made of the notes that are there, by their ids. */
  notes: new Map<string, string>(),
});

const phoneOf = ({ verifiedPhone, otherPhone }: Pick<Draft, 'verifiedPhone' | 'otherPhone'>) =>
  verifiedPhone || otherPhone.trim();
type Draft = ReturnType<typeof newDraft>;

export function openPlanner(ctx: MakingContext) {
  const language = ctx.lang === 'he' ? 'he' : 'en';
  const routes = automationRoutes(ctx);
  const { history } = slideshowRoutes(ctx);
  const painters = listeners();
  const beginList = ctx.newest();
  /** The owner comes back to it. */
  const begun = ctx.host.begun('automation', { draft: newDraft(language) });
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
    runs: new Map<string, ShownRuns>(),
  };
  const paint = () => ctx.alive && painters.tell();

  function say(message: string, isTrouble = false) {
    Object.assign(state, { message, isTrouble });
    paint();
  }
  /** The platform's own words where it has some. A change without an answer may have been carried out. */
  const reasonOf = (failure: unknown, isChange = true) =>
    detailText(failure) ||
    asText(refusalOf(failure).data.error) ||
    (isChange && isUnanswered(failure) ? t('cr_gr_au_unknown_outcome') : errorText(failure));

  /** Runs that are shown follow what the list says of them. */
  function take(automations: Automation[]) {
    state.automations = automations;
    for (const { id, recentRuns, runCount } of automations) {
      const shown = state.runs.get(id);
      if (!shown?.runs) continue;
      const now = new Map(recentRuns.map((run) => [run.id, run]));
      const known = new Set(shown.runs.map((run) => run.id));
      shown.runs = [
        ...recentRuns.filter((run) => !known.has(run.id)),
        ...shown.runs.map((run) => now.get(run.id) ?? run),
      ];
      shown.total = Math.max(runCount, shown.runs.length);
    }
  }

  async function readList() {
    const isWanted = beginList();
    const [readiness, automations] = await Promise.all([routes.readiness(), routes.list()]);
    if (!isWanted()) return;
    const { draft, readiness: earlier } = state;
    Object.assign(state, { readiness, loadFailure: undefined });
    take(automations);
    if (!earlier && !phoneOf(draft)) draft.verifiedPhone = readiness.verifiedPhones[0] ?? '';
    const usable = readiness.accounts.find(({ isUsable }) => isUsable);
    if (usable && !draft.isProposed) Object.assign(draft, { destinations: [usable.id], isProposed: true });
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
    paint();
  }

  /** One change at a time. The list is read again, also after a failure: an answer may have been lost on its way. */
  async function change(act: () => Promise<string | void>) {
    if (state.isBusy) return;
    state.isBusy = true;
    say('');
    try {
      const done = await act();
      await load();
      say(done ?? '');
    } catch (failure) {
      say(reasonOf(failure), true);
      if (!refusalOf(failure).status) await load();
    }
    state.isBusy = false;
    paint();
  }

  const edited = () => state.automations.find(({ id }) => id === state.draft.id);

  /** What keeps the automation from being saved, the first thing first. */
  function missing(): WordKeyOf | undefined {
    const { readiness, draft } = state;
    const { configuration, destinations } = draft;
    if (!configuration.fixed.goal.trim()) return 'cr_gr_au_need_goal';
    if (!varies(configuration)) return 'cr_gr_au_need_mix';
    if (!phoneOf(draft)) return 'cr_gr_au_need_phone';
    if (!readiness?.canSend) return 'cr_gr_au_sender_missing';
    if (!readiness.template.isReady) return 'cr_gr_au_need_template';
    if (!destinations.length) return 'cr_gr_au_pick_account';
    const isUsable = (id: string) => readiness.accounts.some((one) => one.id === id && one.isUsable);
    return destinations.every(isUsable) ? undefined : 'cr_gr_au_need_reconnect';
  }

  const save = () =>
    change(async () => {
      const { draft } = state;
      const request: AutomationRequest = {
        name: draft.name,
        source_mode: 'form_mix',
        source_ids: [],
        configuration: draft.configuration,
        interval_minutes: minutesOf(draft.every, draft.unit),
        timezone: draft.timezone,
        approval_phone: phoneOf(draft),
        start_now: draft.startsNow,
        destination_ids: draft.destinations,
        publish_options: draft.publish,
      };
      const { id, note } = draft;
      await (id ? routes.change(id, request) : routes.create(request, note));
      Object.assign(draft, { id: '', startsNow: false, notes: new Map() });
      if (draft.note === note) draft.note = ''; // else the owner is writing the next one
      return t(id ? 'cr_gr_au_updated' : 'cr_gr_au_saved');
    });

  function startEdit(item: Automation) {
    const source = state.slideshows.find(({ id }) => id === item.sourceId) ?? { goal: '', saved: {} };
    const { configuration } = item;
    const isVerified = state.readiness?.verifiedPhones.includes(item.phone);
    state.draft = {
      id: item.id,
      configuration: configuration ? structuredClone(configuration) : configurationOf(source, language),
      name: item.name,
      ...intervalOf(item.minutes),
      startsNow: false,
      verifiedPhone: isVerified ? item.phone : '',
      otherPhone: isVerified ? '' : item.phone,
      destinations: [...item.destinations],
      isProposed: true,
      publish: structuredClone(item.publish),
      timezone: item.timezone || localTimeZone(),
      note: '',
      notes: new Map(item.notes.map(({ id, text }) => [id, text])),
    };
    say('');
  }
  /** The form keeps what it holds, so that saving it makes a new automation. */
  function leaveEdit() {
    Object.assign(state.draft, { id: '', startsNow: false, note: '', notes: new Map() });
    say('');
  }

  /** Answers whether its settings are in the form now. */
  async function loadSettings(listed: HistoryItem): Promise<boolean> {
    if (state.loadingId) return false;
    state.loadingId = listed.id;
    say('');
    const whole = await slideshowRoutes(ctx)
      .historyItem(listed.id)
      .catch(() => (Object.keys(listed.saved).length ? listed : undefined));
    state.loadingId = '';
    if (whole) {
      leaveEdit();
      state.draft.configuration = configurationOf(whole, language);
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
      return t('cr_gr_au_note_added');
    });
  const saveNote = (id: string) =>
    change(async () => {
      const { draft } = state;
      const { text } = await routes.changeNote(draft.id, id, draft.notes.get(id) ?? '');
      if (text) draft.notes.set(id, text);
      return t('cr_gr_au_note_updated');
    });
  const deleteNote = (id: string) =>
    change(async () => {
      await routes.deleteNote(state.draft.id, id);
      state.draft.notes.delete(id);
      return t('cr_gr_au_note_removed');
    });

  const runNow = ({ id }: Automation) =>
    change(async () => {
      await routes.runNow(id);
      return t('cr_gr_au_run_started');
    });
  const setActive = ({ id }: Automation, isActive: boolean) =>
    change(async () => void (await routes.setActive(id, isActive)));
  async function remove({ id, name }: Automation) {
    const word = t('cr_gr_au_delete');
    if (!(await ctx.confirmDo(word, name, word))) return;
    await change(async () => {
      await routes.delete(id);
      if (state.draft.id === id) leaveEdit();
    });
  }
  /** Answers whether the copy is in the form now. */
  async function duplicate({ id }: Automation): Promise<boolean> {
    let copy: Automation | undefined;
    await change(async () => {
      copy = await routes.duplicate(id);
    });
    if (!copy) return false;
    startEdit(state.automations.find((one) => one.id === copy!.id) ?? copy);
    say(t('cr_gr_au_duplicated'));
    return true;
  }

  const runsOf = ({ id, runCount }: Pick<Automation, 'id' | 'runCount'>): ShownRuns =>
    state.runs.get(id) ?? { total: runCount, isLoading: false, isOpen: false };
  const putRuns = (item: Automation, told: Partial<ShownRuns>) => {
    state.runs.set(item.id, { ...runsOf(item), ...told });
    paint();
  };
  async function loadRuns(item: Automation, isMore = false) {
    const { runs: shown = [], isLoading } = runsOf(item);
    if (isLoading) return;
    putRuns(item, { isLoading: true });
    try {
      const { runs, total } = await routes.runs(item.id, isMore ? shown.length : 0);
      // a run that began meanwhile has moved the others on
      const known = new Set(isMore ? shown.map(({ id }) => id) : []);
      const fresh = runs.filter(({ id }) => !known.has(id));
      putRuns(item, {
        runs: isMore ? [...shown, ...fresh] : runs,
        total: runs.length ? total : shown.length,
      });
    } catch (failure) {
      say(reasonOf(failure, false), true);
    }
    putRuns(item, { isLoading: false });
  }
  function toggleRuns(item: Automation) {
    const { isOpen, runs } = runsOf(item);
    putRuns(item, { isOpen: !isOpen });
    if (!isOpen && !runs) void loadRuns(item);
  }

  /** Quietly: a failure changes nothing. */
  async function poll() {
    if (state.isBusy) return;
    const isWanted = beginList();
    const automations = await routes.list().catch(() => undefined);
    if (!automations || !isWanted()) return;
    take(automations);
    paint();
  }

  return {
    ctx,
    routes,
    state,
    paint,
    onPaint: painters.add,
    say,
    reasonOf,
    load,
    loadSlideshows,
    edited,
    missing,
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
    runsOf,
    loadRuns,
    toggleRuns,
    start() {
      void load();
      void loadSlideshows();
      ctx.every(POLL_MS, poll);
    },
  };
}
