// What the parts of the slideshow maker share: the brief, the slideshow that is shown, and the saved slideshows.
import { isAsShown } from '../../../../controls/as-shown.ts';
import { endCopies, openCopy } from '../../../../controls/working-copy.ts';
import { listeners } from '../../../../shared/listeners.ts';
import { newIn, orFound } from '../../../../shared/unanswered.ts';
import { untilSignedIn } from '../../../../shared/signed-out.ts';
import { mayReplace, openOrder, readUpToDate } from '../../../host/index.ts';
import type { MakingContext } from '../context.ts';
import { newBrief, type Brief, type HistoryItem, type Photo, type Slide, type Slideshow } from './records.ts';
import { GENERATE, slideshowRoutes } from './routes.ts';
import {
  isResearched,
  picturesOf,
  restoredBrief,
  slideFile,
  variation,
  writtenIn,
  type GenerationMode,
} from './rules.ts';
import { failureWords, t } from './words.ts';

const BRIEF = 'slideshow';
/** The brief without its pictures, which are never written to the disk. */
const wordsOf = ({ photos: _, ctaImage: __, ctaImageName: ___, ...words }: Brief) => words;

export type Maker = ReturnType<typeof openMaker>;

export function openMaker(ctx: MakingContext, box: HTMLElement) {
  const routes = slideshowRoutes(ctx);
  const painters = listeners();
  const shown = listeners<Slideshow>();
  const beginHistory = ctx.newest();
  const beginShow = ctx.newest();
  let isHistoryRead = false;
  const copy = openCopy(ctx.host.copyOf(BRIEF), wordsOf(newBrief()));
  ctx.onLeave(copy.leave);
  /** What is kept for the owner's next visit, including the pictures. */
  const begun = ctx.host.begun(BRIEF, {
    brief: { ...newBrief(), ...copy.value() },
    /** The brief, without its pictures, when a slideshow was last made or loaded. */
    base: wordsOf(newBrief()),
    madeOf: [] as Photo[],
    /** The last brief saved with a slideshow, as `writtenIn` returns it. If the form still has it, all is saved. */
    kept: writtenIn(newBrief()),
    /** The shown slideshow. If it has only texts, pictures can be added, but not after opening it from the history. */
    show: undefined as Slideshow | undefined,
  });
  const state = {
    get brief() {
      return begun.brief;
    },
    set brief(brief) {
      begun.brief = brief;
    },
    isGenerating: false,
    isTakingPhotos: false,
    error: '',
    show: undefined as Slideshow | undefined,
    history: [] as HistoryItem[],
    historyFailure: undefined as unknown,
    hasMore: false,
    next: '',
    isLoadingMore: false,
    isSaving: false,
  };
  /** Stores an unfinished brief, without its pictures, on the disk, so that it outlasts the window. */
  function keep() {
    copy.mergeRecord(begun.base);
    copy.change(wordsOf(begun.brief));
  }
  function paint() {
    keep();
    const { photos } = begun.brief;
    ctx.host.asksAbout(BRIEF, () => t('cr_gr_ss_title'), photos.length > 0 && photos !== begun.madeOf);
    if (ctx.alive) painters.tell();
  }
  function say(error: string) {
    state.error = error;
    paint();
  }
  function fail(failure: unknown) {
    const why = failureWords(failure);
    say(why);
    untilSignedIn(failure, () => state.error === why && say(''));
  }

  /** Shows another slideshow, or a newer state of the same slideshow. */
  function present(show: Slideshow) {
    const isOther = show.historyId !== state.show?.historyId;
    state.show = begun.show = show;
    if (isOther) shown.tell(show);
    paint();
  }

  /** Shows the last slideshow again, when the owner comes back to the maker or a new slideshow couldn't be made. */
  function comeBack() {
    if (begun.show && !state.show) present(begun.show);
  }

  async function loadHistory(before = '') {
    const isWanted = beginHistory();
    state.isLoadingMore = !!before;
    paint();
    try {
      const { items, hasMore, next } = await readUpToDate(
        () => routes.history(before || undefined),
        isWanted,
      );
      if (!isWanted()) return;
      const known = new Set(before ? state.history.map(({ id }) => id) : []);
      state.history = [...(before ? state.history : []), ...items.filter(({ id }) => !known.has(id))];
      Object.assign(state, { hasMore, next, historyFailure: undefined });
      isHistoryRead = true;
    } catch (failure) {
      if (!isWanted()) return;
      state.historyFailure = failure;
    }
    state.isLoadingMore = false;
    paint();
  }

  /** Finds a new slideshow among the saved ones, if the platform's answer to the request to make it was lost. */
  async function findMade(of: string, { scriptOnly }: GenerationMode, known?: HistoryItem[]) {
    const saved = async () => (await routes.history()).items;
    const found = await newIn(known, saved, ({ goal }) => goal === of)();
    return found && { ...found.slideshow, isScript: scriptOnly };
  }

  async function generate(mode: GenerationMode) {
    const { brief } = state;
    if (state.isGenerating) return;
    if (!brief.goal.trim()) return say(t('cr_gr_ss_err_goal'));
    if (isResearched(brief.contentStyle) && brief.promotionMode === 'subtle' && !brief.featured.trim())
      return say(t('cr_gr_ss_err_featured'));
    beginShow(); // drops a slideshow that is still loading
    const script = begun.show?.isScript ? begun.show : undefined;
    state.show = begun.show = undefined;
    const known = isHistoryRead ? state.history : undefined;
    const goal = brief.goal.trim(); // the goal as ordered: the owner may go on writing
    await order.place(async () => {
      const { photos } = brief;
      const written = writtenIn(brief);
      const base = wordsOf(brief);
      const made = await orFound(
        GENERATE,
        () => routes.generate(brief, mode),
        () => findMade(goal, mode, known),
      ).catch((failure: unknown) => {
        begun.show ??= script; // shows the earlier texts again, unless another slideshow is shown
        throw failure;
      });
      Object.assign(begun, { madeOf: photos, kept: written, base });
      keep();
      return made;
    });
  }
  const order = openOrder<Slideshow>(ctx.host, 'slideshow', {
    changed() {
      state.isGenerating = order.isUnderWay();
      if (state.isGenerating) return say('');
      paint();
      void loadHistory();
    },
    done(made) {
      // the owner has opened another slideshow meanwhile, and may be changing it
      if (state.show && made.historyId) ctx.host.toast(t('cr_gr_ss_made_meanwhile'), 'ok');
      else present(made);
    },
    failed(failure) {
      comeBack();
      fail(failure);
    },
  });
  state.isGenerating = order.isUnderWay();

  function roll() {
    Object.assign(state.brief, variation(state.brief));
    return generate({ enhanced: false, scriptOnly: false });
  }

  /** Loads a saved brief, and shows its slideshow or (`isRun`) makes a new one. False if the present brief stays. */
  async function load(listed: HistoryItem, isRun: boolean): Promise<boolean> {
    const isWanted = beginShow();
    const item = isRun ? listed : await routes.historyItem(listed.id).catch(() => listed);
    const brief = restoredBrief(item, state.brief);
    if (item.saved.had_image) {
      brief.ctaImage = await routes.callToActionPicture(item.id).catch(() => '');
      brief.ctaImageName = brief.ctaImage && t('cr_gr_ss_hist_had_image');
    }
    if (!isRun && !isWanted()) return false;
    // ask only now, because the owner may have gone on writing
    const written = writtenIn(state.brief);
    const isElsewhere = [begun.kept, writtenIn(brief), writtenIn(newBrief())].includes(written);
    if (!isElsewhere && !(await mayReplace(t('cr_gr_ss_title')))) return false;
    state.brief = brief;
    Object.assign(begun, { kept: writtenIn(brief), base: wordsOf(brief) });
    say('');
    if (isRun) await generate({ enhanced: item.saved.enhanced === true, scriptOnly: false });
    else present(item.slideshow);
    return true;
  }

  async function rate(id: string, isRated: boolean) {
    function mark(is: boolean) {
      for (const item of state.history) if (item.id === id) item.isRated = is;
      if (state.show?.historyId === id) state.show.isRated = is;
    }
    mark(isRated);
    say('');
    try {
      await routes.rate(id, isRated ? 1 : 0);
    } catch (failure) {
      mark(!isRated);
      fail(failure);
    }
  }

  async function remove(item: HistoryItem) {
    const at = state.history.indexOf(item);
    state.history = state.history.filter(({ id }) => id !== item.id);
    say('');
    try {
      await routes.deleteItem(item.id);
      for (const kind of ['slides', 'publishing']) endCopies(ctx.host.copyOf(kind, item.id));
    } catch (failure) {
      // put back only this slideshow, not the whole earlier list: others may have been deleted meanwhile
      if (!state.history.some(({ id }) => id === item.id))
        state.history = state.history.toSpliced(at, 0, item);
      fail(failure);
    }
  }

  async function savePictures(slides: Slide[]) {
    state.isSaving = true;
    paint();
    await ctx
      .saveMade(
        picturesOf(slides).map((slide) => ({
          address: slide.url,
          name: slideFile(slides.indexOf(slide) + 1, slides.length, slide.url),
        })),
      )
      .catch((failure: unknown) => ctx.host.toastFailure(failure, failureWords(failure)));
    state.isSaving = false;
    paint();
  }

  /** Call this before making pictures or publishing. Returns false, and shows the changes, if others have made any. */
  async function isAsSeen(show: Slideshow): Promise<boolean> {
    const seenIn = (slides: Slide[]) =>
      slides.map(({ index, text, subtext, url }) => ({ index, text, subtext, url }));
    let now = show.slides;
    return isAsShown(box, {
      seen: seenIn(show.slides),
      async read() {
        now = (await routes.historyItem(show.historyId)).slides;
        return seenIn(now);
      },
      show() {
        show.slides = now;
        paint();
      },
    });
  }

  return {
    ctx,
    routes,
    state,
    isAsSeen,
    paint,
    keep,
    onPaint: painters.add,
    /** Adds a listener, called when another slideshow is shown. */
    onShow: shown.add,
    say,
    comeBack,
    loadHistory,
    generate,
    roll,
    load,
    rate,
    remove,
    savePictures,
  };
}
