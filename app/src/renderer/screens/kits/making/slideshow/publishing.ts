// Publishes a saved slideshow on TikTok and Instagram. The owner signs in in the browser, so the connection is read
// again and again until it works.
import { route } from '../../../../../shared/platform-path.ts';
import { openCopy, type WorkingCopy } from '../../../../controls/working-copy.ts';
import { asRecord, asText, errorText, listIn, openOrder } from '../../../host/index.ts';
import { fullTime } from '../../../../words/relative-time.ts';
import { detailText } from '../generation.ts';
import type { Maker } from './maker.ts';
import type { Slideshow } from './records.ts';
import { captionOf, scheduleOf } from './rules.ts';
import { t } from './words.ts';

const SIGN_IN_MS = 4000;
const SIGN_IN_READS = 41;
const POST_MS = 15_000;

interface Account {
  id: string;
  name: string;
  /** Whether the account must be connected again before anything can be posted on it. */
  isLost: boolean;
}

/** The owner's settings for publishing on one network, and how the last try to publish went. */
function newOutlet({ ctx, paint }: Maker, name: string, mostInCaption: number) {
  /** Prevents a second post while the first is under way, even if the screen was left meanwhile. */
  const order = openOrder<void>(ctx.host, `publishing: ${name}`, { changed, done() {}, failed() {} });
  const outlet = {
    mostInCaption,
    caption: '',
    isScheduled: false,
    time: '',
    isWorking: order.isUnderWay(),
    message: '',
    isTrouble: false,
    place: order.place,
  };
  function changed() {
    outlet.isWorking = order.isUnderWay();
    if (outlet.isWorking) Object.assign(outlet, { message: '', isTrouble: false });
    paint();
  }
  return outlet;
}
export type Outlet = ReturnType<typeof newOutlet>;

/** An error whose message is written for the owner. */
class Refused extends Error {}

const writtenOn = ({ caption, isScheduled, time }: Outlet) => ({ caption, isScheduled, time });
interface Written {
  tikTok: ReturnType<typeof writtenOn>;
  instagram: ReturnType<typeof writtenOn>;
  /** The ids of the chosen accounts. Only set if the owner has chosen any. */
  accounts?: string[];
}

export function publishing(maker: Maker) {
  const { ctx, routes } = maker;
  const tikTok = newOutlet(maker, 'TikTok', 2100);
  const instagram = newOutlet(maker, 'Instagram', 2200);
  const state = {
    connection: undefined as Record<string, unknown> | undefined,
    /** The slideshow's post on TikTok. */
    post: undefined as ReturnType<typeof readPost> | undefined,
    zernio: undefined as { isUsable: boolean; accounts: Account[] } | undefined,
    /** The ids of the chosen Instagram accounts. */
    chosen: [] as string[],
    outcomes: [] as Awaited<ReturnType<typeof routes.publishInstagram>>['targets'],
  };
  /** Whether the owner has ticked or unticked accounts. After that, no account is preselected. */
  let isChosenByHand = false;

  /** The stored captions, times and accounts that the owner has entered for the shown slideshow. */
  let copy: WorkingCopy<Written> | undefined;
  ctx.onLeave(() => copy?.leave());
  const written = (): Written => ({
    ...{ tikTok: writtenOn(tikTok), instagram: writtenOn(instagram) },
    ...(isChosenByHand && { accounts: state.chosen }),
  });
  const keep = () => copy?.change(written());
  function take({ accounts, ...own }: Written) {
    Object.assign(tikTok, own.tikTok);
    Object.assign(instagram, own.instagram);
    if (!accounts) return;
    state.chosen = accounts;
    isChosenByHand = true;
  }

  const isShown = ({ historyId }: Slideshow) => maker.state.show?.historyId === historyId;

  async function loadTikTok() {
    state.connection = await routes.tikTok();
    maker.paint();
    return state.connection.connected === true;
  }
  async function loadInstagram() {
    const answer = await routes.instagram();
    const accounts = readAccounts(answer);
    state.zernio = { isUsable: answer.configured === true && answer.enabled !== false, accounts };
    const kept = state.chosen.filter((id) => accounts.some((one) => one.id === id));
    const usual = accounts.filter(({ isLost }) => !isLost).map(({ id }) => id);
    state.chosen = kept.length || isChosenByHand ? kept : usual;
    maker.paint();
  }
  async function loadPost() {
    const { show } = maker.state;
    if (!show?.historyId || state.connection?.connected !== true) return;
    const told = await routes.tikTokPost(show.historyId).catch(() => undefined);
    if (!told || !isShown(show)) return;
    // a slideshow that was never published has no status
    if (told.post_id || told.status || told.platform_status) state.post = readPost(told);
    maker.paint();
  }

  /** One action at a time for each network. A toast tells the result if another slideshow is shown by then. */
  const working = (on: Outlet, act: () => Promise<string>, show?: Slideshow) =>
    on.place(async () => {
      const [sent, was] = [copy, written()];
      let failure: unknown;
      const told = await act().then(
        (message) => ({ message, isTrouble: false }),
        (thrown: unknown) => {
          failure = thrown;
          const message =
            thrown instanceof Refused ? thrown.message : detailText(thrown) || errorText(thrown);
          return { message, isTrouble: true };
        },
      );
      if (show && !told.isTrouble) sent?.mergeRecord(was);
      if (!show || (ctx.alive && isShown(show))) Object.assign(on, told);
      else if (told.isTrouble) ctx.host.toastFailure(failure, told.message);
      else ctx.host.toast(told.message, 'ok');
    });
  function refuse(on: Outlet, message: string) {
    Object.assign(on, { message, isTrouble: true });
    maker.paint();
  }

  const connect = (on: Outlet, address: () => Promise<string>, load: () => Promise<unknown>) =>
    working(on, async () => {
      await ctx.openOutside(await address());
      let left = SIGN_IN_READS;
      const stop = ctx.every(SIGN_IN_MS, async () => {
        const isDone = (await load().catch(() => {})) === true;
        if (isDone || --left <= 0) stop();
        if (!isDone) return;
        on.message = '';
        maker.paint();
      });
      return t('cr_gr_connect_browser');
    });

  const sendDraft = (show: Slideshow) =>
    working(
      tikTok,
      async () => {
        await seen(show);
        const { message } = await routes.sendDraft(show.historyId, tikTok.caption.trim());
        loadTikTok().catch(() => {});
        return asText(message) || t('cr_gr_tk_sent');
      },
      show,
    );

  async function seen(show: Slideshow) {
    if (!(await maker.isAsSeen(show))) throw new Refused(t('seen_changed'));
  }

  async function publishTikTok(show: Slideshow) {
    const scheduledFor = scheduleOf(tikTok.isScheduled, tikTok.time);
    if (scheduledFor === undefined) return refuse(tikTok, t('ck_time_too_soon'));
    const request = { caption: tikTok.caption.trim(), scheduledFor };
    await working(
      tikTok,
      async () => {
        await seen(show);
        const answer = await routes.publishTikTok(show.historyId, request);
        const isAccepted = answer.ok === true && !!asText(answer.publish_id);
        const usual = { status: scheduledFor ? 'scheduled' : 'pending', scheduled_for: scheduledFor };
        const given = Object.fromEntries(Object.entries(answer).filter(([, value]) => value));
        const error = isAccepted ? '' : asText(answer.error) || t('cr_gr_tk_publish_failed');
        if (isShown(show))
          state.post = readPost(error ? { status: 'failed', error } : { ...usual, ...given });
        if (error) throw new Refused(error);
        return asText(answer.message) || t('cr_gr_tk_published');
      },
      show,
    );
  }

  async function publishInstagram(show: Slideshow) {
    const scheduledFor = scheduleOf(instagram.isScheduled, instagram.time);
    if (!state.chosen.length) return refuse(instagram, t('w:carousel.publish.selectAccount'));
    if (scheduledFor === undefined) return refuse(instagram, t('ck_time_too_soon'));
    const request = { caption: instagram.caption.trim(), scheduledFor };
    state.outcomes = [];
    await working(
      instagram,
      async () => {
        await seen(show);
        const { isAccepted, error, targets } = await routes.publishInstagram(
          show.historyId,
          state.chosen,
          request,
        );
        if (isShown(show)) state.outcomes = targets;
        const why = error || targets.find((one) => one.error)?.error || t('w:carousel.publish.failed');
        if (!isAccepted) throw new Refused(why);
        return scheduledFor
          ? t('w:carousel.publish.scheduled', { t: fullTime(Date.parse(scheduledFor)) })
          : t('w:carousel.publish.sent');
      },
      show,
    );
  }

  maker.onShow((show) => {
    for (const on of [tikTok, instagram])
      Object.assign(on, { message: '', isTrouble: false, isScheduled: false, time: '' });
    tikTok.caption = captionOf(show);
    instagram.caption = captionOf(show, 2200);
    copy?.leave();
    const place = ctx.host.copyOf(
      'publishing',
      show.historyId,
      route`/api/creative-generator/slideshow-history/${show.historyId}`,
    );
    copy = show.historyId ? openCopy(place, { ...written(), accounts: undefined }, take) : undefined;
    if (copy?.isBegun()) take(copy.value());
    Object.assign(state, { outcomes: [], post: undefined });
    void loadPost();
  });

  return {
    tikTok,
    instagram,
    /** Callers must only read the state. */
    state,
    connectTikTok: () => connect(tikTok, routes.tikTokSignIn, loadTikTok),
    connectInstagram: () => connect(instagram, routes.instagramSignIn, loadInstagram),
    toggleAccount(id: string) {
      const rest = state.chosen.filter((one) => one !== id);
      isChosenByHand = true;
      state.chosen = rest.length < state.chosen.length ? rest : [...rest, id];
      keep();
      maker.paint();
    },
    keep,
    sendDraft,
    publishTikTok,
    publishInstagram,
    start() {
      loadTikTok().catch(() => {}); // if this fails, the box offers to connect, and connecting tells what is wrong
      loadInstagram().catch(() => {});
      ctx.every(POST_MS, loadPost);
      ctx.whenOutdated(loadPost);
    },
  };
}

/** What the present connection to TikTok allows. */
export function tikTokWay(connection: Record<string, unknown> = {}) {
  const { enabled, configured, connected, can_direct_post, can_upload, needs_reconnect } = connection;
  const isUnavailable = enabled === false || configured === false;
  if (connected === true && can_direct_post === true) return { isUnavailable, way: 'publish' } as const;
  if (connected === true && can_upload === true) return { isUnavailable, way: 'draft' } as const;
  return { isUnavailable, way: connected || needs_reconnect ? 'reconnect' : 'connect' } as const;
}

const readPost = (told: Record<string, unknown>) => ({
  status: (asText(told.platform_status) || asText(told.status)).toLowerCase(),
  scheduledFor: asText(told.scheduled_for),
  url: asText(told.platform_post_url),
  error: asText(told.error),
});

const readAccounts = (answer: unknown) =>
  listIn(answer, 'accounts').flatMap((entry): Account[] => {
    const { platform, account_id, display_name, username, status } = asRecord(entry);
    if (platform !== 'instagram') return [];
    const id = asText(account_id);
    const name = asText(display_name) || asText(username) || id;
    return [{ id, name, isLost: status === 'needs_reconnect' }];
  });
