// Publishes a finished video on TikTok, now or later, and shows how that went.
import { route } from '../../../../shared/platform-path.ts';
import type { Kept, KeptFields } from '../../../controls/kept-fields.ts';
import { fmtDate, IN_WORDS, partOf, waitingNote, type ScreenContext } from '../../host/index.ts';
import { button, field, h, input, note, select, textarea, toggle } from '../../kits/making/index.ts';
import { livePart } from '../../kits/making/live-part.ts';
import { readPost, type Job, type Post } from '../records.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';

const STATUS_MS = 15_000;
const SIGN_IN_MS = 4000;
const SIGN_IN_READS = 45;

/** `life` is the context of the open player. */
export function publishPane(
  studio: Studio,
  job: Job,
  life: ReturnType<typeof partOf>['ctx'] & ScreenContext,
  kept: () => KeptFields | undefined,
) {
  const { state, routes, ctx } = studio;
  const own = {
    isScheduled: false,
    isPromotional: false,
    isWorking: false,
    message: '',
    isTrouble: false,
    failure: undefined as unknown,
    post: undefined as Post | undefined,
  };
  const caption = textarea({
    rows: 2,
    maxLength: 2200,
    placeholder: t('w:videoStudio.tiktok.captionPlaceholder'),
    ariaLabel: t('w:videoStudio.tiktok.captionPlaceholder'),
  });
  const time = input({
    type: 'datetime-local',
    dir: 'ltr',
    ariaLabel: t('ck_schedule_later'),
  });

  function tell(message: string, isTrouble = false) {
    Object.assign(own, { message, isTrouble });
    pane.update();
  }
  const trouble = (failure: unknown, fallback: string) => tell(studio.failed(failure, fallback), true);

  async function loadPublisher() {
    own.failure = undefined;
    try {
      await studio.loadPublisher();
      await loadPost();
    } catch (failure) {
      own.failure = failure;
    }
    pane.update();
  }

  const beginPost = life.newest();
  async function loadPost() {
    if (!state.publisher?.isConnected) return;
    const isWanted = beginPost();
    const post = await routes.post(job.id).catch(() => undefined);
    if (!isWanted() || !post) return;
    own.post = post;
    pane.update();
  }

  async function working(run: () => Promise<void>) {
    if (own.isWorking) return;
    own.isWorking = true;
    tell('');
    await run();
    own.isWorking = false;
    pane.update();
  }

  /** Opens the sign-in in the browser, then checks regularly whether the account is connected. */
  const connect = () =>
    working(async () => {
      try {
        await ctx.openOutside(await routes.signInAddress());
        tell(t('cr_vd_connect_browser'));
      } catch (failure) {
        return trouble(failure, t('w:videoStudio.tiktok.msg.connectFailed'));
      }
      let left = SIGN_IN_READS;
      const stop = life.every(SIGN_IN_MS, async () => {
        const publisher = await studio.loadPublisher().catch(() => undefined);
        const isDone = publisher?.isConnected && publisher.mayPost;
        if (isDone || --left <= 0) stop();
        if (!isDone) return;
        tell(t('w:videoStudio.tiktok.msg.connected'));
        await loadPost();
      });
    });

  const choice = (key: 'isScheduled' | 'isPromotional') => ({
    get: () => own[key],
    set(isOn: unknown) {
      own[key] = isOn === true;
      pane.update();
    },
  });
  const keeps: Kept = {
    ...ctx.host.copyOf('publishing', job.id, route`/api/video-studio/jobs?limit=80#${job.id}`),
    fields: { caption, time, isScheduled: choice('isScheduled'), isPromotional: choice('isPromotional') },
  };

  const publish = () => kept()?.save(sendPost);
  /** Returns whether the platform has accepted the post. */
  async function sendPost() {
    const at = own.isScheduled ? new Date(time.value) : undefined;
    if (at && !(at.getTime() > Date.now() + 60_000)) {
      tell(t('ck_time_too_soon'), true);
      return false;
    }
    let isTaken = false;
    const scheduledFor = at?.toISOString() ?? '';
    await working(async () => {
      try {
        const answer = await routes.publish(job.id, {
          caption: caption.value,
          scheduledFor,
          isPromotional: own.isPromotional,
        });
        const usual = { status: scheduledFor ? 'scheduled' : 'pending', scheduled_for: scheduledFor };
        const given = Object.fromEntries(Object.entries(answer).filter(([, value]) => value));
        beginPost(); // an answer from before the publishing would show an earlier post
        own.post = readPost({ ...usual, ...given });
        const error = own.post?.error;
        isTaken = !error;
        tell(error || String(answer.message || t('w:videoStudio.tiktok.msg.accepted')), !!error);
      } catch (failure) {
        trouble(failure, t('w:videoStudio.tiktok.msg.publishFailed'));
      }
    });
    return isTaken;
  }

  const pane = livePart(
    'ns-card ns-stack',
    () => [state.publisher, { ...own, failure: String(own.failure ?? '') }],
    () => {
      const { publisher } = state;
      const { isWorking, isScheduled, message, isTrouble, post, failure } = own;
      const heading = h('h3', t('ck_tiktok_publish'));
      if (!publisher)
        return [
          heading,
          failure
            ? h(
                '.ns-row',
                note(t('w:videoStudio.err.tiktok'), 'error'),
                button(t('request_retry'), loadPublisher, { kind: 'plain', small: true }),
              )
            : waitingNote(t('w:videoStudio.loading')),
        ];
      const { isConfigured, isConnected, username, mayPost } = publisher;
      const mode = select(
        [
          { value: 'now', label: t('ck_publish_now') },
          { value: 'schedule', label: t('ck_schedule_later') },
        ],
        isScheduled ? 'schedule' : 'now',
        { ariaLabel: t('w:videoStudio.tiktok.when') },
      );
      mode.onchange = () => {
        own.isScheduled = mode.value === 'schedule';
        pane.update();
      };
      const connected = username
        ? t('w:videoStudio.tiktok.connectedAs', { username })
        : t('w:videoStudio.tiktok.connected');
      const submit = isScheduled
        ? t('w:videoStudio.tiktok.scheduleBtn')
        : t('w:videoStudio.tiktok.publishBtn');
      return [
        h('div', heading, h('p.ns-faint', isConnected ? connected : t('w:videoStudio.tiktok.connectPrompt'))),
        !isConnected &&
          h(
            '.ns-row',
            button(t(isWorking ? 'w:videoStudio.tiktok.connecting' : 'ck_tiktok_connect'), connect, {
              kind: 'plain',
              disabled: isWorking || !isConfigured,
            }),
          ),
        isConnected && [
          caption,
          h(
            '.ns-row.vd-publish',
            mode,
            isScheduled && time,
            field(
              t('w:videoStudio.tiktok.promotional'),
              toggle(own.isPromotional, (isOn) => void (own.isPromotional = isOn)),
            ),
            button(isWorking ? t('w:videoStudio.tiktok.publishing') : submit, publish, {
              kind: 'primary',
              disabled: isWorking || !mayPost,
            }),
          ),
        ],
        isConnected &&
          !mayPost &&
          h(
            '.ns-row',
            note(t('w:videoStudio.tiktok.permissionMissing'), 'warn'),
            button(t('w:videoStudio.tiktok.reconnect'), connect, { kind: 'plain', small: true }),
          ),
        !isConfigured && h('p.ns-faint', t('ck_tiktok_not_set_up')),
        message &&
          h('p', { role: isTrouble ? 'alert' : 'status', class: isTrouble ? 'ck-error' : '' }, message),
        post &&
          h(
            '.ns-row',
            h(
              'span',
              h('strong', t('w:videoStudio.tiktok.status')),
              ' ',
              post.status || t('w:videoStudio.tiktok.pending'),
            ),
            post.scheduledFor && h('span.ns-faint', fmtDate(post.scheduledFor, IN_WORDS)),
            post.url &&
              button(t('ck_open_post'), () => ctx.openOutside(post.url), {
                icon: 'external',
                small: true,
              }),
            post.error && post.error !== message && h('span.ck-error', { dir: 'auto' }, post.error),
          ),
      ];
    },
  );
  if (state.publisher) void loadPost();
  else void loadPublisher();
  life.every(STATUS_MS, loadPost);
  return { node: pane.node, keeps };
}
