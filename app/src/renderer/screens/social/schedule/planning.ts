// The logic for planning a post, without the sheet that shows it. "Schedule" creates a new post, has it checked, and
// plans it once: even after a lost answer, the same post is never published twice.
import { HOUR_MS } from '../../../../shared/durations.ts';
import { route } from '../../../../shared/platform-path.ts';
import { untilSignedIn } from '../../../shared/signed-out.ts';
import { mergeBeforeSave } from '../../../controls/save-over.ts';
import { openCopy } from '../../../controls/working-copy.ts';
import { t as tOfWindow } from '../../../words/lookup.ts';
import { readFailure, type ScreenContext } from '../../host/index.ts';
import { failureText, networkLabel } from '../../kits/social/index.ts';
import { isOver, quarterAfter } from '../calendar/times.ts';
import type { Hub, ScheduleRequest } from '../hub.ts';
import { loadLimits, type Catalog } from '../limits/catalog.ts';
import { isOpen, type PostProblem, type Slot } from '../post-records.ts';
import { plannedTime } from '../post-time.ts';
import { isPastReview, type ItemDetail } from '../records.ts';
import type { Plan } from '../routes.ts';
import { named, t, type HubWord } from '../words.ts';
import { begunPost, keepPost } from './begun-post.ts';
import { draftKind, draftTitle, draftTrouble, withFiles, type Draft } from './draft.ts';
import { fixing } from './fixing.ts';
import { BadFile, makePost, nothingMade } from './new-post.ts';
import { onNetwork, whereItGoes, type Place } from './where-it-goes.ts';

/** The fields of a planned post that the owner can change. */
const fieldsOf = ({ platform, account, format, at }: Slot) => ({ network: platform, account, format, at });

const NAMES: Record<string, HubWord> = {
  ...{ network: 'sched.platform', account: 'account', format: 'type', at: 'sched.when' },
};

const NOTHING: Draft = { text: '', files: [] };

interface Ways {
  /** Called when something that is shown has changed. */
  changed(): void;
  /**
   * Opens the item's review, where the owner changes the texts on the tab "copy", or the slides. These are beside every
   * tab, so "comments", the first tab, is opened for them.
   */
  edit(tab: 'copy' | 'comments'): void;
  /** Whether the preview still shows what will be published. */
  isAsSeen(): Promise<boolean>;
}

export type Planning = ReturnType<typeof planning>;

export function planning(ctx: ScreenContext, hub: Hub, request: ScheduleRequest, ways: Ways) {
  const { calls } = hub;
  let { slot } = request;
  /** The key under which a new post is kept while the screen is closed. */
  const shelf = slot || request.item ? '' : `${ctx.owner}|${ctx.business}`;
  const copy = openCopy(
    slot
      ? ctx.copyOf('planned post', slot.id, route`/api/content/slots/${slot.id}`)
      : { ...ctx.copyOf('post', request.item), isRecord: false },
    {
      text: '',
      /** The item that was chosen instead of writing a new post. */
      item: '',
      ...{ network: request.platform ?? '', account: '', format: '' },
      /** The time that the owner has chosen; 0 for none. */
      at: 0,
      ...(slot && fieldsOf(request.from ?? slot)),
    },
  );
  if (slot && request.from) copy.change({ ...copy.value(), ...fieldsOf(slot) });
  const { text, item: begunItem, at: chosenAt, ...begunWish } = copy.value();
  const isAsked = !slot && !!request.platform && begunWish.network !== request.platform;
  const wish = isAsked ? { network: request.platform!, account: '', format: '' } : begunWish;
  const isAhead = chosenAt > Date.now() && !(request.at && !slot); // a time from the calendar replaces `chosenAt`
  const state = {
    /** The id of the post's item; empty for a new post. */
    item: slot?.item || request.item || begunItem,
    draft: begunPost(shelf) ?? (text ? { text, files: [] } : NOTHING),
    wish,
    /** Grows when the time field has to be filled again. */
    turn: 0,
    chosenAt: isAhead ? chosenAt : (slot?.at ?? 0),
    /** A timestamp, not a local time: a clock change can repeat an hour, and a post that isn't changed mustn't move. */
    at: ((isAhead && chosenAt) || slot?.at || request.at || quarterAfter(Date.now() + HOUR_MS)) as
      number | undefined,
    phase: '' as '' | 'creating' | 'checking' | 'saving',
    progress: '',
    trouble: '',
  };
  let catalog: Catalog | undefined;
  /** Whether reading `catalog` has ended. Until then nothing is planned: the network might not accept the post. */
  let isCatalogRead = false;
  let detail: ItemDetail | undefined;
  let isRead = false;
  let checked: { key: string; problems: PostProblem[] } | undefined;
  /** Network and account of the post. Set when "Schedule" is pressed, so that data read later can't change them. */
  let pressed: Place | undefined;
  let made = nothingMade();
  /** The title of an item that was made from this sheet and isn't planned yet. */
  let onBoard = '';
  let isApprovedLater = false;
  /** The plans that were sent but got no answer, and so may have arrived. */
  let unsure: Plan[] = [];

  const item = () =>
    detail?.item.id === state.item ? detail.item : hub.state.items.find(({ id }) => id === state.item);
  const kind = () => (state.item ? item()?.kind : draftKind(state.draft.files));
  const isDrafted = () => !!state.draft.text.trim() || state.draft.files.length > 0;
  const isWritten = () => !state.item && isDrafted();
  const where = () =>
    pressed ??
    whereItGoes(state.wish, { kind: kind(), platforms: item()?.platforms ?? [], slot, catalog }, hub);

  /** A text that changes with the item's content. */
  function versions() {
    const { approvedVersion, currentVersion, slides } = item() ?? {};
    return JSON.stringify([approvedVersion, currentVersion, slides]);
  }
  /** A check is only valid for this content, network and format. */
  const checkKey = () => [state.item, where().network, where().format, versions()].join('|');
  /** The problems that the check has found. Undefined until the post was checked in its present state. */
  const problems = () => (checked?.key === checkKey() ? checked.problems : undefined);

  const chooseFormat = (format: string) => change({ wish: { ...state.wish, format } });
  const fixes = fixing(ctx, hub, {
    item,
    load,
    chooseFormat,
    edit: ways.edit,
    approved() {
      checked = undefined;
      isApprovedLater = false;
    },
    sayTrouble: (trouble) => change({ trouble }),
    changed,
  });

  const isBlocked = () => !!problems()?.some(({ isBlocking }) => isBlocking);
  const mayBeSent = () =>
    (!slot || isOpen(slot)) &&
    !state.phase &&
    !!where().network &&
    isCatalogRead &&
    hub.areAccountsRead() &&
    !isBlocked() &&
    !fixes.isUnderWay() &&
    (state.item ? !!kind() || isRead : isWritten());

  /** Stores unsaved texts and choices on the disk, and keeps files in the window's memory. */
  function keep() {
    const item = shelf && !onBoard ? state.item : '';
    if (shelf) keepPost(shelf, isDrafted() ? state.draft : undefined);
    if (isDrafted() || item || !shelf)
      copy.change({ text: state.draft.text, item, ...state.wish, at: state.chosenAt });
    else copy.end();
  }
  function drop() {
    if (shelf) keepPost(shelf);
    copy.end();
  }
  function changed() {
    if (ctx.signal.aborted) return;
    keep();
    ways.changed();
  }
  function change(next: Partial<typeof state>) {
    Object.assign(state, next);
    changed();
  }

  /** Merges in changes made elsewhere, and asks about conflicts. Returns false if the owner cancels. */
  async function follow({ id }: Slot): Promise<boolean> {
    const value = await mergeBeforeSave(copy, {
      async read() {
        slot = (await calls.post(id)).slot;
        return { text: '', item: '', ...fieldsOf(slot) };
      },
      nameOf: (field) => t(NAMES[field]!, { z: hub.zone() }),
      sayValue: sayField,
      signal: ctx.signal,
    });
    if (value) take(value);
    return !!value;
  }
  function sayField(field: string, value: unknown) {
    if (field === 'at') return plannedTime(Number(value), hub.zone());
    if (field === 'network') return networkLabel(String(value));
    if (field === 'format') return named('formats', String(value));
    const account = hub.accounts().find(({ id }) => id === value);
    return account?.display_name || account?.username || String(value);
  }
  /** Reads the post again, when the owner comes back to the sheet. */
  async function refresh() {
    if (!slot || state.phase) return;
    const now = await calls.post(slot.id).catch(() => undefined);
    if (!now || state.phase) return;
    slot = now.slot;
    take(copy.mergeRecord({ text: '', item: '', ...fieldsOf(slot) }));
  }
  function take({ network, account, format, at }: Omit<ReturnType<typeof copy.value>, 'text'>) {
    const isMoved = at !== state.chosenAt;
    change({
      wish: { network, account, format },
      ...(isMoved && { at, chosenAt: at, turn: state.turn + 1 }),
      trouble: '',
    });
  }

  async function load() {
    const wanted = state.item;
    const answer = wanted ? await calls.item(wanted).catch(() => undefined) : undefined;
    if (!wanted || wanted !== state.item) return undefined;
    isRead = true;
    if (answer) detail = answer;
    changed();
    return answer;
  }

  /** Returns a message about the planned post; empty if it wasn't planned. */
  async function send(): Promise<string> {
    if (!mayBeSent()) return '';
    change({ trouble: '' });
    if (state.at === undefined) return stop(t('sched.noTime'));
    if (slot) {
      change({ phase: 'checking' });
      try {
        if (!(await follow(slot))) return stop();
      } catch (failure) {
        return fail(failure);
      }
    }
    const { at } = state;
    if (at === undefined) return stop(t('sched.noTime'));
    if (isOver(at)) return stop(t('sched.past'));
    if (!where().isAccountChosen) return stop(t('sched.pickAccount'));
    const refusal = state.item ? '' : draftTrouble(state.draft);
    if (refusal) return stop(refusal);

    pressed = where();
    try {
      if (!state.item) await make();
      else if (!slot) {
        change({ phase: 'checking' });
        if (!(await ways.isAsSeen())) return stop(tOfWindow('seen_changed'));
      }
      if (!problems() && (await check()).length) return stop();
      if (isOver(at)) return stop(t('sched.past')); // uploading files may have taken long
      change({ phase: 'saving' });
      const { network, account, format } = where();
      await plan({
        scheduled_at: new Date(at).toISOString(),
        account_id: account,
        platform: network,
        format,
      });
    } catch (failure) {
      return fail(failure);
    }
    state.phase = onBoard = '';
    if (isApprovedLater) return t('sched.compose.stillProcessing');
    return t(slot ? 'post.scheduledFor' : 'sched.done', { t: plannedTime(at, hub.zone()) });
  }

  function fail(failure: unknown): '' {
    const trouble = failure instanceof BadFile ? failure.message : failureText(failure, t('genericError'));
    untilSignedIn(failure, () => state.trouble === trouble && change({ trouble: '' }));
    return stop(trouble);
  }

  function stop(trouble = ''): '' {
    pressed = undefined;
    if (ctx.signal.aborted) {
      if (isWritten() && !made.item) keep();
      sayOnBoard();
    }
    change({ phase: '', progress: '', trouble });
    return '';
  }

  /** Creates the item of a new post. From then on the sheet treats it like any other item. */
  async function make() {
    const draft = { ...state.draft, text: state.draft.text.trim() };
    change({ phase: 'creating', progress: t('sched.compose.creating') });
    const place = { platform: where().network, business: hub.pickedBusiness() };
    const say = (progress: string) => change({ progress });
    isApprovedLater = !(await makePost(made, draft, place, { ctx, calls, say }));
    onBoard = draftTitle(draft);
    Object.assign(state, { item: made.item, draft: NOTHING, progress: '' });
    made = nothingMade();
    await load();
    void hub.reloadLists();
  }

  async function check() {
    change({ phase: 'checking' });
    const key = checkKey();
    const { network, format } = where();
    const found = await calls.checkPost(state.item, network, format).catch((failure: unknown) => {
      // the platform has no such check: it will refuse an impossible post when the post is planned
      if ([404, 405].includes(readFailure(failure).status)) return [];
      throw failure;
    });
    checked = { key, problems: found };
    return found;
  }

  async function plan(wanted: Plan) {
    if (slot) return calls.changePost(slot.id, wanted);
    const earlier = unsure.length > 0 && (await calls.plannedBefore(state.item, unsure));
    if (earlier) return calls.changePost(earlier.id, wanted);
    try {
      await calls.planPost(state.item, wanted);
    } catch (failure) {
      const { status } = readFailure(failure);
      if (!(status >= 400 && status < 500)) unsure.push(wanted);
      throw failure;
    }
  }

  function sayOnBoard() {
    const n = made.item ? draftTitle(state.draft) : onBoard;
    if (n) hub.ctx.toast(t('sched.onBoard', { n }));
  }

  return {
    /** Callers must only read the state. */
    state,
    item,
    kind,
    where,
    versions,
    problems,
    fixes,
    mayBeSent,
    /** Whether the check has found problems, but none that prevents the post. */
    isOnlyWarned: () => !!problems()?.length && !isBlocked(),
    lacksApproval() {
      const stage = item()?.stage;
      return !!stage && !isPastReview(stage);
    },
    isWritten,
    /** Loads the item, and what the networks accept. */
    async start() {
      void load();
      catalog = await loadLimits(calls.limits);
      isCatalogRead = true;
      changed();
    },

    chooseItem(id: string) {
      fixes.end();
      detail = checked = undefined;
      isRead = isApprovedLater = false;
      unsure = [];
      change({ item: id, trouble: '' });
      void load();
    },
    write: (text: string) => change({ draft: { ...state.draft, text } }),
    addFiles(picked: readonly File[]) {
      if (!picked.length || state.phase) return;
      change({ draft: { ...state.draft, files: withFiles(state.draft.files, picked) }, trouble: '' });
    },
    removeFile(file: File) {
      const files = state.draft.files.filter((one) => one !== file);
      change({ draft: { ...state.draft, files }, trouble: '' });
    },
    chooseNetwork: (network: string) => change({ wish: onNetwork(network, state.wish, slot) }),
    chooseAccount: (account: string) =>
      change({ wish: { ...state.wish, network: where().network, account }, trouble: '' }),
    chooseFormat,
    chooseTime: (at: number | undefined) => change({ at, chosenAt: at ?? 0, trouble: '' }),
    send,
    refresh,
    copy,
    /** Shows the post as it is planned, after the owner has discarded their changes. */
    discard() {
      take(copy.value());
    },

    /** Call this when the owner closes the sheet. Drops the unsent text and files; a running "Schedule" goes on. */
    close() {
      drop();
      copy.leave();
      if (state.phase) return;
      sayOnBoard();
      if (made.item) void hub.reloadLists();
    },
    /** Call this when the owner leaves the screen. Unlike `close`, keeps unsent text and files for the next visit. */
    leave() {
      copy.leave();
      if (state.phase || made.item) drop();
      if (!state.phase) sayOnBoard();
    },
  };
}
