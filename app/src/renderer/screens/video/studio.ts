// The state that all parts of the video studio share, and the calls that change it.
import { isWebAddress } from '../../../shared/web-address.ts';
import { isUnanswered } from '../../shared/unanswered.ts';
import { isAsShown } from '../../controls/as-shown.ts';
import { endCopies, openCopy } from '../../controls/working-copy.ts';
import { listeners } from '../../shared/listeners.ts';
import { untilSignedIn } from '../../shared/signed-out.ts';
import { openOrder, paymentPage } from '../host/index.ts';
import { detailText, errorText, refusalOf, type MakingContext } from '../kits/making/index.ts';
import { canMake, creditsAfter, missingFor, wrongReferences, type Priced } from './order-checks.ts';
import {
  isRunning,
  readCredits,
  readModels,
  type Access,
  type Choice,
  type Credits,
  type Job,
  type Models,
  type Publisher,
  type Reference,
} from './records.ts';
import { videoRoutes } from './routes.ts';
import { firstChoices, MAX_SEGMENTS, modelOf, reused, type Choices, type Texts } from './rules.ts';
import { t } from './words.ts';

const QUOTE_PAUSE_MS = 250;
const POLL_MS = 5000;
const CHECKOUT_READS = 25;

export type Studio = ReturnType<typeof openStudio>;

type Written = Texts & Choices;

const newState = () => ({
  meta: readModels(),
  hasModels: false,
  choices: firstChoices(),
  texts: {
    prompt: '',
    story: '',
    clips: Array.from({ length: MAX_SEGMENTS }, () => ''),
    voiceStyle: '',
  } satisfies Texts as Texts,
  references: [] as Reference[],
  isUploading: false,
  /** How many changes of `references` are being sent. Meanwhile the list on display may differ from the platform's. */
  referencesChanging: 0,
  isGenerating: false,
  quote: { state: 'loading' } as Priced,
  credits: undefined as Credits | undefined,
  creditsFailure: undefined as unknown,
  jobs: undefined as Job[] | undefined,
  jobsFailure: undefined as unknown,
  totalUsd: 0,
  people: undefined as { avatars: Choice[]; voices: Choice[] } | undefined,
  isLoadingPeople: false,
  publisher: undefined as Publisher | undefined,
  error: '',
});

/** `box` is the element that shows the studio. */
export function openStudio(
  ctx: MakingContext,
  { isAdmin }: Access,
  showWaitlist: () => void,
  box: HTMLElement,
) {
  const routes = videoRoutes(ctx);
  const state = newState();
  /** The form without the owner's changes: the defaults, or the settings of the last video. */
  let usual: Written = { ...state.texts, ...state.choices };
  const copy = openCopy(ctx.host.copyOf('video'), usual, (value) => {
    take(value);
    paint();
  });
  ctx.onLeave(copy.leave);
  take(copy.value());
  const written = (): Written => ({ ...state.texts, ...state.choices });
  function take({ prompt, story, clips, voiceStyle, ...choices }: Written) {
    Object.assign(state, { texts: { prompt, story, clips: [...clips], voiceStyle }, choices });
  }
  /** Applies the platform's defaults where the owner has chosen nothing. */
  function propose(choices: Partial<Choices>) {
    if (!ctx.alive) return;
    usual = { ...usual, ...choices };
    take(copy.mergeRecord(usual));
  }
  const painters = listeners();
  const beginQuote = ctx.newest();
  const beginJobs = ctx.newest();
  let stopQuote = () => {};
  let stopCheckout = () => {};

  /** Stores what is in the form. Call this after each change of it. */
  const keep = () => copy.change(written());
  function paint() {
    if (!ctx.alive) return;
    keep();
    painters.tell();
  }
  function say(error: string) {
    state.error = error;
    paint();
  }
  /** The platform's reason for a failure. Without one, the app's sentence for this kind of failure, or `fallback`. */
  const failed = (failure: unknown, fallback: string) => detailText(failure) || errorText(failure, fallback);

  function sayFailed(failure: unknown, fallback: string) {
    const why = failed(failure, fallback);
    say(why);
    untilSignedIn(failure, () => state.error === why && say(''));
  }

  const quoted = () => (state.quote.state === 'known' ? state.quote.quote : undefined);
  const missing = () => missingFor(state, isAdmin);
  const canGenerate = () => canMake(state, isAdmin);

  /** Removes the old price at once, and asks for the new one after a pause: one call for quick changes. */
  function askQuote() {
    stopQuote();
    if (!state.hasModels) return;
    const isWanted = beginQuote();
    state.quote = { state: 'loading' };
    paint();
    stopQuote = ctx.later(QUOTE_PAUSE_MS, async () => {
      const quote = await routes.quote(state.choices).catch(() => undefined);
      if (!isWanted()) return;
      state.quote = quote ? { state: 'known', quote } : { state: 'unknown' };
      paint();
    });
  }

  async function loadModels(reading = routes.models()) {
    try {
      const meta = await reading;
      const { model, resolution, duration } = meta.defaults;
      if (!state.hasModels)
        propose({
          ...(model && { model }),
          ...(resolution && { resolution }),
          ...(duration && { duration }),
        });
      Object.assign(state, { meta, hasModels: true });
      askQuote();
    } catch {
      if (!state.hasModels) state.quote = { state: 'unknown' }; // the price can't be known without the list of models
      paint();
    }
  }

  async function loadCredits() {
    try {
      Object.assign(state, { credits: await routes.credits(), creditsFailure: undefined });
    } catch (failure) {
      state.creditsFailure = failure;
    }
    paint();
  }

  async function loadJobs() {
    const isWanted = beginJobs();
    try {
      const { jobs, totalUsd } = await routes.jobs();
      if (!isWanted()) return;
      Object.assign(state, { jobs, totalUsd, jobsFailure: undefined });
    } catch (failure) {
      if (isWanted()) state.jobsFailure = failure;
    }
    paint();
  }

  const beginReferences = ctx.newest();
  async function loadReferences() {
    const isWanted = beginReferences();
    const references = await routes.references();
    if (isWanted()) state.references = references;
    paint();
  }

  async function loadPeople(isFresh = false) {
    if (state.isLoadingPeople || (state.people && !isFresh)) return;
    state.isLoadingPeople = true;
    say('');
    try {
      const people = await routes.people(isFresh);
      state.people = people;
      propose({
        avatarId: usual.avatarId || (people.avatars[0]?.id ?? ''),
        voiceId: usual.voiceId || (people.voices[0]?.id ?? ''),
      });
    } catch (failure) {
      state.error = failed(failure, t('w:videoStudio.err.loadHeygenFailed'));
    }
    state.isLoadingPeople = false;
    paint();
  }

  async function loadPublisher() {
    state.publisher = await routes.publisher();
    paint();
    return state.publisher;
  }

  const payment = paymentPage(ctx.host, 'video credits', {
    changed: paint,
    /** Reads the balance for a while, until it shows the payment. */
    opened() {
      ctx.host.toast(t('cr_vd_checkout_opened'));
      let left = CHECKOUT_READS;
      stopCheckout();
      stopCheckout = ctx.every(POLL_MS, async () => {
        await loadCredits();
        if (--left <= 0) stopCheckout();
      });
    },
    failed: (failure) => sayFailed(failure, t('w:videoStudio.err.checkoutFailed')),
  });
  /** Buys the pack of credit that costs this many cents. */
  function buy(cents: number) {
    say('');
    return payment.open(
      String(cents),
      () => routes.checkout(cents),
      async (address) => {
        if (isWebAddress(address)) return ctx.openOutside(address);
        say(t('w:videoStudio.err.checkoutFailed'));
        return false;
      },
    );
  }

  async function generate() {
    if (order.isUnderWay()) return;
    if (state.isUploading) return say(t('w:videoStudio.err.waitUpload'));
    if (!canGenerate()) return;
    await copy.send(() => order.place(sendOrder));
  }

  /** Whether the price is still as shown. Also true if none is shown, or if the price can't be read now. */
  async function isPricedAsShown(choices: Choices): Promise<boolean> {
    const seen = quoted();
    return (
      !seen ||
      isAsShown(box, {
        seen,
        read: async () => (await routes.quote(choices).catch(() => undefined)) ?? seen,
        show(quote) {
          state.quote = { state: 'known', quote };
          paint();
        },
      })
    );
  }

  /** Orders the video as it was priced. What the owner changes meanwhile counts for the next video. */
  async function sendOrder() {
    const { choices, texts } = structuredClone({ choices: state.choices, texts: state.texts });
    const { references, jobs } = state;
    const sent = { ...texts, ...choices };
    await loadReferences().catch(() => {}); // if this fails, the references on display count
    const wrong = wrongReferences({ meta: state.meta, choices }, references, state.references);
    if (wrong) return { wrong: t(wrong) };
    if (!(await isPricedAsShown(choices))) return { wrong: t('seen_changed') };
    const made = await routes.generate(choices, texts, references, jobs);
    usual = sent;
    copy.mergeRecord(sent);
    return made;
  }

  const order = openOrder<Awaited<ReturnType<typeof sendOrder>>>(ctx.host, 'video', {
    changed() {
      state.isGenerating = order.isUnderWay();
      if (state.isGenerating) state.error = '';
      paint();
    },
    done(made) {
      if ('wrong' in made) return say(made.wrong);
      const { job, credits } = made;
      if (job) {
        // the gallery may have read the job before the answer came
        state.jobs = [job, ...(state.jobs ?? []).filter(({ id }) => id !== job.id)];
        void loadJobs(); // an older list may still be on its way, and would remove the job again
      }
      if (credits) state.credits = creditsAfter(state.credits, credits);
      else void loadCredits();
    },
    failed: generationFailed,
  });
  state.isGenerating = order.isUnderWay();

  function generationFailed(failure: unknown) {
    const { detail, code } = refusalOf(failure);
    if (code === 'video_invite_required') return showWaitlist();
    if (code === 'video_credits_required') {
      const cents = Number(detail.balance_cents) || 0;
      state.credits = { ...(state.credits ?? readCredits({})), spendableCents: cents, usd: cents / 100 };
    }
    if (!isUnanswered(failure)) {
      sayFailed(failure, t('w:videoStudio.err.generationFailed'));
      return;
    }
    // the order may have been accepted, which the list and the balance will show
    state.error = t('cr_vd_unknown_outcome');
    void loadJobs();
    void loadCredits();
  }

  async function changeReferences(change: () => Promise<Reference[]>, fallback: string) {
    state.referencesChanging++;
    say('');
    try {
      state.references = await change();
      beginReferences(); // drops an older list that is still on its way
    } catch (failure) {
      sayFailed(failure, fallback);
      await loadReferences().catch(() => {}); // only the failure of the change itself is shown
    }
    state.referencesChanging--;
    paint();
  }

  async function addReference(file: File) {
    state.isUploading = true;
    await changeReferences(
      () => routes.addReference(file, state.references),
      t('w:videoStudio.err.uploadFailed'),
    );
    state.isUploading = false;
    paint();
  }

  async function reuse(job: Job) {
    const { choices, texts } = reused(job, state.meta);
    Object.assign(state, { choices, texts });
    askQuote();
    paint();
    if (modelOf(state.meta, choices).provider === 'heygen') void loadPeople();
    const references = [
      ...job.pictureUrls.map((url, at) => ({ url, type: 'image' as const, name: `reference ${at + 1}` })),
      ...job.voiceUrls.map((url, at) => ({ url, type: 'audio' as const, name: `audio reference ${at + 1}` })),
    ];
    await changeReferences(() => routes.setReferences(references), t('w:videoStudio.err.reuseRefFailed'));
  }

  async function deleteJob(job: Job) {
    try {
      await routes.deleteJob(job.id);
      endCopies(ctx.host.copyOf('publishing', job.id));
      state.jobs = state.jobs?.filter(({ id }) => id !== job.id);
      void loadJobs(); // an older list may still be on its way, and would bring the video back
    } catch (failure) {
      state.error = failed(failure, t('w:videoStudio.err.deleteFailed'));
    }
    paint();
  }

  function start(models?: Promise<Models>) {
    void loadModels(models);
    void loadJobs();
    void loadCredits();
    loadReferences().catch(() => {}); // the references are read again before a video is made
    loadPublisher().catch(() => {}); // the player reads the account for publishing again, and shows a failure
    ctx.every(POLL_MS, () => state.jobs?.some(isRunning) && loadJobs());
  }

  return {
    ctx,
    routes,
    state,
    isAdmin,
    paint,
    onPaint: painters.add,
    say,
    sayFailed,
    failed,
    start,
    canGenerate,
    keep,
    quoted,
    missing,
    askQuote,
    loadModels,
    loadCredits,
    loadJobs,
    loadPeople,
    loadPublisher,
    buy,
    /** Whether the payment page for the pack of this price is opening; without a price, whether that of any pack is. */
    isPaying: (cents?: number) => payment.isOpening(cents?.toString()),
    generate,
    addReference,
    removeReference: (url: string) =>
      changeReferences(() => routes.removeReference(url), t('w:videoStudio.err.removeRefFailed')),
    reuse,
    deleteJob,
  };
}
