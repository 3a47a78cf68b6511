// What all parts of the studio share: the briefs and images, what is being made, the message to the owner, and saving.
import { holdWork, releaseWork, type UnsavedWork } from '../../shared/unsaved-work.ts';
import { isUnanswered } from '../../shared/unanswered.ts';
import { openCopy } from '../../controls/working-copy.ts';
import { listeners } from '../../shared/listeners.ts';
import { formatNumber } from '../../words/figures.ts';
import { asRecord, openOrder } from '../host/index.ts';
import { creditsLeft, detailText, errorText, refusalOf, type MakingContext } from '../kits/making/index.ts';
import { cloudCopy } from './cloud-copy.ts';
import type { Result, Version, Workspace } from './records.ts';
import { addVersion } from './records.ts';
import { graphicsRoutes, type SitePicture } from './routes.ts';
import { t } from './words.ts';
import { newWorkspace, readWorkspace, snapshotOf } from './workspace.ts';

export type Tab = 'images' | 'bulk' | 'history' | 'slideshow';
export type Studio = ReturnType<typeof openStudio>;

const newStatus = () => ({
  notice: '',
  error: '',
  /** Set if the last failure was about credits: whether the owner lacks credits or a subscription. */
  creditIssue: '' as '' | 'credits' | 'subscription',
  credits: undefined as number | undefined,
  usage: undefined as { limit: number; remaining: number } | undefined,
  /** How many images of a queue are made at a time. */
  width: 1,
  isAnalyzing: false,
  isUploading: false,
  concepts: undefined as { thenImages: boolean; done: number; count: number; elapsed: number } | undefined,
  queue: undefined as { done: number; total: number; isStopping: boolean } | undefined,
  bulk: undefined as
    { label: string; done: number; total: number; isPlanning: boolean; isStopping: boolean } | undefined,
  landing: {
    url: '',
    source: undefined as { title: string; summary: string } | undefined,
    images: [] as SitePicture[],
  },
  /** The ids of results from earlier visits to the screen, which only the history tab shows. */
  earlier: new Set<string>(),
  filter: 'all' as 'all' | 'favorites',
  layout: 'grid' as 'grid' | 'list',
});

/** What the owner has written in the main form and the bulk form, to be stored until something is made from it. */
const briefsOf = ({ form, batch }: Workspace, { landing }: ReturnType<typeof newStatus>) => ({
  ...form,
  ideas: batch.brief,
  ideaCount: batch.count,
  site: landing.source ? '' : landing.url,
});

export function openStudio(ctx: MakingContext, openTab: (tab: Tab) => void) {
  const routes = graphicsRoutes(ctx);
  const work: Workspace = newWorkspace();
  const status = newStatus();
  /** Texts of briefs from which something was made. Any other text counts as unfinished. */
  const used = new Set(['']);
  const painters = listeners();
  /** Listeners for whether the work is saved, which changes with the first typed letter and with each save. */
  const savedPainters = listeners();
  /** The work that the platform has from before this visit, as long as the owner can resume it. */
  let previous: Workspace | undefined;
  /** The studio as the owner's last visit to this screen left it. Dropped once its work is loaded here. */
  let earlier: Studio | undefined;
  let begun = () => {};
  const begins = new Promise<void>((resolve) => (begun = resolve));
  /** Call this once the work is loaded. Resolves `begins` here and in earlier visits that ended before loading it. */
  function endWaiting() {
    begun();
    earlier?.endWaiting();
    earlier = undefined;
  }

  const paint = () => ctx.alive && painters.tell();
  /** The images being made, including those begun in earlier visits. `deliver` takes each finished image. */
  const images = openOrder<void>(ctx.host, 'image', {
    isOnlyHere: true,
    changed: paint,
    done() {},
    failed() {},
  });
  const copy = cloudCopy({
    write: (revision, text) => routes.saveWorkspace(revision, JSON.parse(text)),
    async read() {
      const { revision, saved } = await routes.workspace();
      const textOf = (held: Workspace) => JSON.stringify(snapshotOf(held));
      const holds = (text: string) =>
        !!saved && textOf(saved) === textOf(readWorkspace(JSON.parse(text), {}));
      return { revision, holds };
    },
    snapshot: () => JSON.stringify(snapshotOf(work)),
    onStatus() {
      (isOwed() ? holdWork : releaseWork)(unsaved);
      savedPainters.tell();
    },
  });
  /** Keeps the window from closing before the last changes are saved. */
  const unsaved: UnsavedWork = {
    name: ctx.host.title,
    outlivesScreens: true,
    async save() {
      await copy.flush();
      if (isOwed()) throw new Error('the platform has not taken it');
    },
  };
  const isOwed = () => ['pending', 'saving', 'error'].includes(copy.status);

  const noBriefs = briefsOf(newWorkspace(), newStatus());
  const briefs = openCopy(ctx.host.copyOf('briefs'), noBriefs);
  ctx.onLeave(briefs.leave);
  const isWriting = () => [work.form.goal, work.batch.brief].some((brief) => !used.has(brief.trim()));

  /** Call this when the owner or the platform has changed the work. */
  function touch() {
    previous = undefined;
    copy.touch();
    keepBriefs();
  }
  function keepBriefs() {
    if (!ctx.alive) return;
    const now = briefsOf(work, status);
    briefs.change(isWriting() ? now : { ...noBriefs, site: now.site });
  }
  /** Brings back briefs from which nothing was made before the app was closed. */
  function takeBriefs() {
    if (!briefs.isBegun()) return;
    const { ideas, ideaCount, site, ...form } = briefs.value();
    Object.assign(work.form, form);
    Object.assign(work.batch, { brief: ideas, count: ideaCount });
    status.landing.url = site;
  }

  function say(notice: string, error = '') {
    Object.assign(status, { notice, error });
    if (!error) status.creditIssue = '';
    paint();
  }

  /** Reads from an answer of the platform how many credits and free images are left. */
  function takeUsage(answer: unknown) {
    status.credits = creditsLeft(answer) ?? status.credits;
    const { detail } = asRecord(answer);
    const told = detail && typeof detail === 'object' ? asRecord(detail) : asRecord(answer);
    if (told.image_limit === undefined) return;
    status.width = told.image_limit === null ? 2 : 1;
    const limit = Number(told.image_limit) || 0;
    const left = told.images_remaining ?? limit - (Number(told.images_used) || 0);
    status.usage =
      told.image_limit === null ? undefined : { limit, remaining: Math.max(0, Number(left) || 0) };
  }

  /** The sentence for a failed call. Also notes what must be bought, and how many credits and free images are left. */
  function failureWords(failure: unknown, fallback: string): string {
    const { status: code, data, code: reason, detail } = refusalOf(failure);
    takeUsage(data);
    status.creditIssue =
      code !== 402 ? '' : reason === 'paid_subscription_required' ? 'subscription' : 'credits';
    if (detail.code === 'image_content_policy') return t('w:creativeGen.error.contentPolicy');
    if (status.creditIssue === 'subscription') return detailText(failure) || t('cr_gr_paid_only');
    if (code === 402) return detailText(failure) || t('w:creativeGen.error.needCredits');
    if (code === 401) return t('w:creativeGen.notice.loginToSpend');
    // a paid call without an answer may have been carried out
    if (isUnanswered(failure)) {
      void readUsage();
      return t('cr_gr_unknown_outcome');
    }
    return detailText(failure) || errorText(failure, fallback);
  }

  async function readUsage() {
    takeUsage(await routes.usage().catch(() => ({})));
    paint();
  }

  const creditSuffix = (answer: unknown) => {
    const count = creditsLeft(answer);
    return count === undefined
      ? ''
      : ` ${t('w:creativeGen.notice.creditsRemaining', { count: formatNumber(count) })}`;
  };

  function hold(next: Workspace, isResumed: boolean) {
    Object.assign(work, next);
    const ids = [...next.blocks, ...next.batch.items].map(({ id }) => id);
    status.earlier = new Set(isResumed ? [] : ids.filter((id) => !images.isUnderWay(id)));
    if (next.reference.assetId && !next.reference.dataUrl) say('', t('cr_gr_ref_saved_missing'));
  }

  /** Goes on with the last visit's work if it is unsaved or its brief unfinished. Otherwise begins with a new brief. */
  async function load(earlierVisit = earlier) {
    earlier = earlierVisit;
    copy.loading();
    paint();
    try {
      const taken = await earlierVisit?.copy.unsaved();
      if (taken) {
        hold(earlierVisit!.work, true);
        earlierVisit!.letGo();
        copy.takeOver(taken);
      } else {
        const { revision, saved } = await routes.workspace();
        if (!ctx.alive) return;
        const fresh = newWorkspace();
        if (saved && earlierVisit?.isWriting()) {
          hold(saved, true);
          status.earlier = earlierVisit.status.earlier;
          takeBriefs();
          copy.begin(revision, 'saved');
        } else {
          previous = saved;
          if (saved)
            hold(
              {
                ...fresh,
                blocks: [...saved.blocks],
                batch: { ...fresh.batch, items: [...saved.batch.items] },
              },
              false,
            );
          takeBriefs();
          copy.begin(revision, saved ? 'previous' : 'empty');
        }
      }
      endWaiting();
    } catch {
      copy.failed();
    }
    paint();
  }

  function resume() {
    if (!previous) return;
    hold(previous, true);
    openTab('images');
    touch();
    paint();
  }

  return {
    ctx,
    routes,
    work,
    status,
    images,
    copy,
    openTab,
    paint,
    /** Adds a listener for every change that a view may show. */
    onPaint: painters.add,
    onSaved: savedPainters.add,
    touch,
    say,
    takeUsage,
    readUsage,
    failureWords,
    creditSuffix,
    load,
    resume,
    noteUsed: (brief: string) => void used.add(brief.trim()),
    isWriting,
    keepBriefs,
    canResume: () => !!previous && copy.isReady,
    /** Resolves once the work is loaded: by this visit, or by a later one if the owner left before that. */
    begins,
    endWaiting,
    /** Call this when a later visit has taken over the work. */
    letGo: () => releaseWork(unsaved),

    isBusy: () =>
      !copy.isReady ||
      status.isAnalyzing ||
      status.isUploading ||
      !!status.concepts ||
      !!status.queue ||
      !!status.bulk ||
      images.isUnderWay(),

    resultWith: (id: string): Result | undefined =>
      work.blocks.find((one) => one.id === id) ?? work.batch.items.find((one) => one.id === id),

    /** Adds a finished picture to its result, even if a later visit of the screen has taken over the work. */
    async deliver(id: string, image: Version, clearsNotes = false) {
      let present: Studio = this;
      for (let next; (next = ctx.kept<Studio>('studio') ?? present) !== present;) {
        present = next;
        await present.begins;
      }
      const result = present.resultWith(id);
      if (!result) return;
      if (result.status) Object.assign(result, image, { status: 'done' });
      else addVersion(result, image);
      result.error = '';
      if (clearsNotes) result.revisionNotes = '';
      present.touch();
      present.paint();
    },
  };
}
