// One campaign at a time, from its first message to its videos. An answer changes the campaign that it belongs to, even
// if the owner has opened another campaign since.
import { listeners } from '../../../shared/listeners.ts';
import { isAsShown } from '../../../controls/as-shown.ts';
import { copiesIn, isSame } from '../../../controls/working-copy.ts';
import { readDataUrl } from '../../../shared/page-files.ts';
import { openOrder } from '../../host/index.ts';
import type { Job } from '../records.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';
import { orderApproved } from './video-orders.ts';
import {
  conceptsToOrder,
  isWaiting,
  jobsByConcept,
  withToldJobs,
  type Attachment,
  type Concept,
  type EarlierCampaign,
  type LogEntry,
  type Message,
} from './records.ts';
import { campaignRoutes, copyOfWishes } from './routes.ts';

const POLL_MS = 5000;
const MOST_FILES = 6;
const MOST_TEXT = 8000;
const MESSAGE = 'message';
const USUAL_COUNT = 5;

/** The owner's unsent message and choices, which stay when another campaign is opened. */
interface Begun {
  text: string;
  channel: string;
  count: number;
}

export type Campaign = ReturnType<typeof openCampaign>;

const greeting = (): Message => ({ role: 'assistant', content: t('w:videoStudio.campaign.greeting') });

const newWork = () => ({
  id: '',
  goal: '',
  channel: '',
  messages: [greeting()],
  concepts: [] as Concept[],
  jobs: {} as Record<string, Job>,
  log: [] as LogEntry[],
  perVideo: undefined as number | undefined,
  error: '',
  isChatting: false,
  isPlanning: false,
  isOrdering: false,
});
type Work = ReturnType<typeof newWork>;

/** `box` is the element that shows the campaign. */
export function openCampaign({ ctx, failed, loadJobs }: Studio, box: HTMLElement) {
  const isInSight = () => box.checkVisibility();
  const routes = campaignRoutes(ctx);
  const painters = listeners();
  const beginOpening = ctx.newest();
  /** Campaigns whose videos are being ordered, by id. Opening such a campaign again doesn't order a video twice. */
  const ordering = ctx.begun('filming', new Map<string, Work>());
  const drafts = copiesIn<Begun>(
    (id) => ctx.host.copyOf('campaign', id),
    ctx.onLeave,
    (_, { text }) => {
      state.text = text;
      paint();
    },
  );
  const begun = drafts.get(MESSAGE);
  const state = {
    work: { ...newWork(), channel: begun?.channel ?? '' },
    /** The unsent message. Its text is stored as a draft, but its files are lost when the owner leaves the screen. */
    text: begun?.text ?? '',
    files: [] as Attachment[],
    count: begun?.count ?? USUAL_COUNT,
    /** The list of earlier campaigns. Undefined while this list is closed. */
    earlier: undefined as EarlierCampaign[] | 'loading' | undefined,
    earlierFailure: undefined as unknown,
  };
  /** Stores the unsent message and the choices as a draft. Call this after each change of them. */
  function keep() {
    const { text, count, work } = state;
    const channel = work.id ? '' : work.channel; // once the campaign exists, the platform stores its channel
    if (text || channel || count !== USUAL_COUNT) drafts.set(MESSAGE, { text, channel, count });
    else drafts.delete(MESSAGE);
  }
  const paint = () => ctx.alive && painters.tell();

  const isTalking = ({ isChatting, isPlanning }: Work) => isChatting || isPlanning;
  const maySend = () => !isTalking(state.work) && !!(state.text.trim() || state.files.length);

  async function send() {
    if (!maySend()) return;
    beginOpening(); // the message is for the campaign on display: none that is still being opened replaces it
    const { work } = state;
    let isReady = false;
    await drafts.send(MESSAGE, async () => {
      isReady = await sendMessage(work);
      // true drops the draft that was sent. After a failure, an open screen has already stored the text as a new draft.
      return !work.error || ctx.alive;
    });
    if (isReady) await plan(work);
  }

  /** Sends the message. Returns whether the campaign can be planned now. */
  async function sendMessage(work: Work) {
    const { text, files } = state;
    const { goal: before, messages } = work;
    const content = text.trim();
    const atts = files.map(({ type, name }) => ({ type, name }));
    const sent: Message = {
      role: 'user',
      content: content || t('w:videoStudio.campaign.attachedFiles'),
      ...(atts.length && { atts }),
    };
    Object.assign(work, {
      goal: before || content,
      messages: [...messages, sent],
      isChatting: true,
      error: '',
    });
    Object.assign(state, { text: '', files: [] });
    keep();
    paint();
    let isReady = false;
    try {
      const answer = await routes.chat(work, files);
      work.id = answer.id || work.id;
      isReady = answer.isReady;
      if (answer.reply)
        work.messages = [...work.messages, { role: 'assistant', content: answer.reply, ready: isReady }];
    } catch (failure) {
      // the message wasn't received, so the owner gets it back
      const error = failed(failure, t('w:videoStudio.campaign.err.generic'));
      Object.assign(work, { goal: before, messages, error });
      // the returned text stands before what was typed meanwhile
      const texts = [text.trimEnd(), state.text].filter(Boolean).join('\n\n');
      Object.assign(state, { text: texts, files: [...files, ...state.files] });
      if (ctx.alive) keep();
    }
    work.isChatting = false;
    paint();
    return isReady;
  }

  async function plan(work = state.work) {
    if (isTalking(work)) return;
    const goal = work.goal || (work.messages.find(({ role }) => role === 'user')?.content.trim() ?? '');
    work.error = goal ? '' : t('w:videoStudio.campaign.err.needGoal');
    if (!goal) return void paint();
    work.isPlanning = true;
    paint();
    try {
      const { id, concepts, perVideo } = await routes.plan({ ...work, goal }, state.count);
      Object.assign(work, { id: id || work.id, goal, concepts, perVideo, jobs: {} });
      void readLog(work);
      drawAll(work);
    } catch (failure) {
      work.error = failed(failure, t('w:videoStudio.campaign.err.failed'));
    }
    work.isPlanning = false;
    paint();
  }

  const drawAll = (work: Work) => {
    for (const concept of work.concepts) if (concept.isDrawing) void draw(work, concept);
  };
  /** Has a concept's picture made. If that fails, the concept stays without a picture. */
  async function draw(work: Work, { id, imagePrompt }: Concept) {
    const image = await routes.image(work.id, id, imagePrompt).catch(() => '');
    const isWanted = work.concepts.some((one) => one.id === id && one.imagePrompt === imagePrompt);
    if (isWanted) change(work, id, { image, isDrawing: false });
  }

  function change(work: Work, id: string, patch: Partial<Concept>) {
    work.concepts = work.concepts.map((one) => (one.id === id ? { ...one, ...patch } : one));
    paint();
  }

  async function attach(picked: File[]) {
    const { work } = state;
    const files = await Promise.all(
      picked.slice(0, MOST_FILES).map(async (file): Promise<Attachment> =>
        file.type.startsWith('image/')
          ? { type: 'image', name: file.name, data_url: await readDataUrl(file) }
          : // reads only as much as is sent: a character takes at most four bytes
            {
              type: 'file',
              name: file.name,
              text: (await file.slice(0, 4 * MOST_TEXT).text()).slice(0, MOST_TEXT),
            },
      ),
    ).catch((failure: unknown) => {
      work.error = failed(failure, t('w:videoStudio.campaign.err.failed'));
      return [];
    });
    state.files = [...state.files, ...files];
    paint();
  }
  function dropFile(file: Attachment) {
    state.files = state.files.filter((one) => one !== file);
    paint();
  }

  async function setStatus({ id }: Concept, status: string) {
    const { work } = state;
    change(work, id, { status });
    if (!work.id) return;
    const saved = routes.setStatus(work.id, id, status);
    choices = Promise.allSettled([choices, saved]);
    try {
      work.log = await saved;
    } catch (failure) {
      work.error = failed(failure, t('w:videoStudio.campaign.err.statusSaveFailed'));
    }
    paint();
  }
  /** Resolves when no concept's status is being saved any more. */
  let choices: Promise<unknown> = Promise.resolve();

  /**
   * Whether the price and the videos to make are still as shown: a colleague may have changed them. If the latest state
   * can't be read, the one on display counts.
   */
  async function isFilmShown(work: Work) {
    const costOf = ({ perVideo, concepts, jobs }: Pick<Work, 'perVideo' | 'concepts' | 'jobs'>) => ({
      ...{ perVideo, videos: conceptsToOrder(concepts, jobs).map(({ id }) => id) },
    });
    let told: Awaited<ReturnType<typeof routes.open>> | undefined;
    let saved: typeof choices;
    do {
      await (saved = choices);
      told = work.id ? await routes.open(work.id).catch(() => undefined) : undefined;
    } while (saved !== choices); // the answer may lack what the owner has chosen meanwhile
    let now = work;
    return isAsShown(box, {
      seen: costOf(work),
      async read() {
        if (!told) return costOf(work);
        const statusOf = (concept: Concept) =>
          told.concepts.find(({ id }) => id === concept.id)?.status ?? concept.status;
        const concepts = work.concepts.map((one) => ({ ...one, status: statusOf(one) }));
        const jobs = withToldJobs(work.jobs, jobsByConcept(told.jobs, concepts));
        now = { ...work, perVideo: told.perVideo, concepts, jobs };
        if (isSame(costOf(now), costOf(work))) return costOf(work);
        work.isOrdering = false;
        paint(); // the button must have its usual text again, or it would be marked as changed
        return costOf(now);
      },
      show() {
        const { perVideo, concepts, jobs } = now;
        Object.assign(work, { perVideo, concepts, jobs });
        paint();
      },
    });
  }

  const wishes = copiesIn<{ text: string }>((id) => copyOfWishes(ctx, state.work.id, id), ctx.onLeave);

  async function revise(concept: Concept, feedback: string) {
    const { work } = state;
    work.error = '';
    change(work, concept.id, { isRevising: true });
    try {
      const revised = (await routes.revise(work.goal, work.id, concept, feedback)) ?? concept;
      const { id } = concept;
      const next = { ...revised, id, status: 'pending', image: '', isDrawing: true, isRevising: false };
      change(work, id, next);
      await draw(work, next);
    } catch (failure) {
      work.error = failed(failure, t('w:videoStudio.campaign.err.reviseFailed'));
      wishes.set(concept.id, { text: feedback });
      change(work, concept.id, { isRevising: false });
    }
  }

  const filmFailed = (failure: unknown) => failed(failure, t('w:videoStudio.err.generationFailed'));
  const films = openOrder<void>(ctx.host, 'films', {
    changed: paint,
    done() {},
    failed(failure, campaign) {
      // an open campaign shows the failure itself
      if (state.work.id !== campaign || !isInSight()) ctx.host.toastFailure(failure, filmFailed(failure));
    },
  });
  async function film() {
    const { work } = state;
    if (work.isOrdering) return;
    ordering.set(work.id, work);
    const hasSent = await orderApproved(work, {
      isShown: () => isFilmShown(work),
      place: (order) => films.place(order, work.id),
      send: (concept) => routes.film(work.id, concept),
      sent: () => readLog(work),
      changed: films.changed,
      failed: filmFailed,
    });
    ordering.delete(work.id);
    if (hasSent) void loadJobs();
  }

  /** Reads the campaign's log. A failure is ignored, and the log on display stays. */
  async function readLog(work: Work) {
    if (!work.id) return;
    const answer = await routes.log(work.id).catch(() => undefined);
    if (!answer) return;
    work.log = answer.log;
    work.jobs = withToldJobs(work.jobs, jobsByConcept(answer.jobs, work.concepts));
    paint();
  }

  async function poll() {
    const { work } = state;
    if (!isInSight()) return;
    if (!Object.values(work.jobs).some(isWaiting)) return void paint(); // updates the times in the log
    const jobs = await routes.jobs().catch(() => undefined);
    if (!jobs) return;
    const now = new Map(jobs.map((job) => [job.id, job]));
    work.jobs = Object.fromEntries(
      Object.entries(work.jobs).map(([concept, job]) => [concept, now.get(job.id) ?? job]),
    );
    if (work.id) await readLog(work);
    else paint();
  }
  ctx.every(POLL_MS, poll);

  async function readEarlier() {
    Object.assign(state, { earlier: 'loading', earlierFailure: undefined });
    paint();
    try {
      const earlier = await routes.earlier();
      if (state.earlier) state.earlier = earlier;
    } catch (failure) {
      state.earlierFailure = failure;
    }
    paint();
  }
  function toggleEarlier() {
    if (!state.earlier) return readEarlier();
    state.earlier = undefined;
    paint();
  }

  async function open(id: string) {
    const isWanted = beginOpening();
    const underWay = ordering.get(id);
    if (underWay) {
      Object.assign(state, { work: underWay, earlier: undefined });
      return void paint();
    }
    state.work.error = '';
    try {
      const { log, jobs, messages, ...told } = await routes.open(id);
      if (!isWanted()) return;
      const work = {
        ...newWork(),
        ...told,
        id,
        log,
        jobs: jobsByConcept(jobs, told.concepts),
        messages: messages.length ? messages : [greeting()],
      };
      Object.assign(state, { work, earlier: undefined });
      drawAll(work);
    } catch (failure) {
      if (isWanted()) state.work.error = failed(failure, t('w:videoStudio.campaign.err.loadFailed'));
    }
    paint();
  }

  function begin() {
    beginOpening(); // drops the answer for a campaign that is being opened
    Object.assign(state, { work: newWork(), files: [] });
    paint();
  }

  function dismissError() {
    state.work.error = '';
    paint();
  }

  /** Returns to the conversation. The next plan brings new concepts. */
  function backToChat() {
    state.work.concepts = [];
    paint();
  }

  return {
    ctx,
    state,
    paint,
    keep,
    onPaint: painters.add,
    maySend,
    send,
    plan: () => plan(),
    attach,
    dropFile,
    setStatus,
    revise,
    film,
    toggleEarlier,
    readEarlier,
    open,
    begin,
    backToChat,
    dismissError,
  };
}
