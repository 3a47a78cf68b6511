// The conversation with the builder, which is the platform's AI that writes the open app; and the app's latest build.
import { loadingNote } from '../../controls/load-notes.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { fill, h, readFailure } from '../host/index.ts';
import { APP_KEY, button, errorText, toast, type MakingContext } from '../kits/making/index.ts';
import { followBuild, newJob, type BuildJob, type BuildOutcome } from './build-job.ts';
import { composer, type Mode } from './composer.ts';
import { liveCard } from './live-card.ts';
import type { OpenApp, Style, TabView } from './open-app.ts';
import { appRoutes, type BuildMessage } from './routes.ts';
import { threadView } from './thread.ts';
import { plainLabel, t } from './words.ts';

interface Around {
  mode: Mode;
  onMode(mode: Mode): void;
  /** The style for the first build of a new app. */
  style(): Style | undefined;
  /** Called when the platform has created the new app, perhaps under another id than this screen had chosen. */
  onMade(): void;
  /** Called when a build has started or ended. */
  onBuild(): void;
}

interface Conversation extends TabView {
  /** Call this once an earlier version was restored. Shows `messages`, if there are any, then reads them all again. */
  replace(messages: BuildMessage[] | undefined): Promise<void>;
  focus(): void;
  leave(): void;
}

export function conversation(ctx: MakingContext, app: OpenApp, around: Around): Conversation {
  let { mode } = around;
  let messages: BuildMessage[] = [];
  let following: { job: BuildJob; stop?(): void } | undefined;
  const begin = ctx.newest();

  const thread = threadView();
  const ended = h('div');
  const live = liveCard(ctx, { stop: askToStop, onPaint: keepAtEnd });
  const writing = composer(ctx, {
    ...{ app, style: around.style, mode },
    onMode: (chosen) => around.onMode((mode = chosen)),
    send,
  });
  const scroller = h(
    '.ck-talk',
    { tabIndex: 0, role: 'region', ariaLabel: plainLabel(t('w:studio.tabs.chat')) },
    h('.ck-talk-column.studio-column', thread.node, live.node, ended),
  );
  const node = h('.studio-chat', scroller, writing.node);

  /** Whether the owner is at the end of the conversation. Only then the view scrolls to new text. */
  let isAtEnd = true;
  scroller.onscroll = () =>
    (isAtEnd = scroller.scrollTop + scroller.clientHeight > scroller.scrollHeight - 40);
  function keepAtEnd() {
    if (isAtEnd && !node.inert) scroller.scrollTop = scroller.scrollHeight;
  }

  function show(next: BuildMessage[]) {
    messages = next;
    const style = around.style();
    const emptyText = !app.isNew
      ? t('cr_st_empty_chat')
      : style
        ? t('cr_st_new_with_style', { style: style.name })
        : t('w:studio.newApp');
    thread.show(messages, emptyText);
    keepAtEnd();
  }

  async function load() {
    const isWanted = begin();
    try {
      const read = await app.routes.messages();
      if (!isWanted() || !app.isOpen()) return;
      thread.recover();
      show(read);
    } catch (failure) {
      if (isWanted() && app.isOpen()) thread.fail(failure, load);
    }
  }

  async function open() {
    if (app.isNew) return show([]);
    writing.setReady(false); // a request includes the history, which must be read first
    thread.wait(loadingNote());
    await load();
    if (!app.isOpen()) return;
    writing.setReady(!following);
    await resume();
  }

  /** Finds and follows a build that is already running on the platform. */
  async function resume() {
    const id = await app.routes.activeBuild().catch(() => ''); // if this fails, the next visit looks again
    if (!id || following || !app.isOpen()) return false;
    void follow(begun(newJob(id)));
    return true;
  }

  function begun(job: BuildJob) {
    following = { job };
    app.isBuilding = true;
    fill(ended);
    live.show(job);
    writing.setReady(false);
    around.onBuild();
    return job;
  }

  function over() {
    following = undefined;
    app.isBuilding = false;
    live.show(undefined);
    writing.setReady(true);
    around.onBuild();
  }

  async function send(text: string, requestId: string) {
    if (following) return;
    const history = messages;
    const style = app.isNew ? around.style() : undefined;

    begin(); // ignores the result of a read that has already begun: it wouldn't include this message
    isAtEnd = true;
    const job = begun(newJob('', t('w:studio.thinking')));
    show([...history, { role: 'user', content: text, shown: text }]);

    let failure: unknown;
    let isRefused = false;
    await writing.whileSent(async () => {
      try {
        const request = { prompt: text, isTalk: mode === 'talk', history, style, requestId };
        const { jobId, appId } = await app.routes.startBuild(request);
        job.id = jobId;
        if (appId && appId !== app.id) moveTo(appId);
      } catch (thrown) {
        failure = thrown;
      }
      isRefused = !job.id && isAnswer(failure);
      // the platform didn't respond, but may have started the build
      if (!job.id && !isRefused) job.id = await app.routes.activeBuild().catch(() => '');
      // `false` keeps an unsent text as a draft. In an open app, `giveBack` below puts it back into the box instead
      return !!job.id || app.isOpen();
    });
    if (job.id) {
      if (app.isNew) {
        app.isNew = false;
        around.onMade();
      }
      if (app.isOpen()) await follow(job);
      return;
    }
    if (!app.isOpen()) return;
    over();
    show(history);
    writing.giveBack(text, isRefused ? undefined : requestId);
    say(readFailure(failure).status ? errorText(failure) : t('cr_st_not_sent'));
  }

  /** Takes over the id under which the platform has created a new app. */
  function moveTo(id: string) {
    if (storedChoice(APP_KEY) === app.id) storeChoice(APP_KEY, id);
    writing.move(id);
    app.routes = appRoutes(ctx, id);
  }

  async function follow(job: BuildJob) {
    const { outcome, stop } = followBuild(ctx, app.routes, job, live.changed);
    const own = (following = { job, stop });
    live.show(job);
    const how = await outcome;
    if (following === own && how.kind !== 'left') await finish(job, how);
  }

  /**
   * Keeps showing the streamed answer until the stored conversation is read. If the build has failed, or if its end is
   * unknown, says so.
   */
  async function finish({ text }: BuildJob, how: BuildOutcome) {
    if (how.kind === 'done' && text) show([...messages, { role: 'assistant', content: text, shown: text }]);
    over();
    if (how.kind === 'failed')
      say(how.reason ? t('cr_st_build_failed', { reason: how.reason }) : t('cr_st_build_failed_unsaid'));
    if (how.kind === 'unknown') say(t('cr_st_build_unknown'), lookAgain);
    await load();
  }

  async function lookAgain() {
    if (await resume()) return;
    fill(ended);
    await load();
  }

  /** Shows a message below the conversation, and also as a toast while another tab is selected. */
  function say(text: string, retry?: () => unknown) {
    fill(
      ended,
      h(
        '.fail-note',
        h('p.empty', { role: 'alert', dir: 'auto' }, text),
        retry && button(t('request_retry'), retry),
      ),
    );
    keepAtEnd();
    if (node.inert) toast(text, 'error');
  }

  async function askToStop() {
    const own = following;
    const isSure = await ctx.confirmDo(
      t('w:studio.stopConfirm.title'),
      t('w:studio.stopConfirm.body'),
      t('w:studio.stop'),
    );
    if (!isSure || !own?.job.id || following !== own) return;
    try {
      await app.routes.stopBuild(own.job.id);
    } catch (failure) {
      if (following === own) ctx.host.toastFailure(failure);
      return;
    }
    if (!app.isOpen()) return;
    toast(t('cr_st_stopped'));
    own.stop?.();
    if (following === own) await finish({ ...own.job, text: '' }, { kind: 'done' });
  }

  void open();
  return {
    node,
    refresh: keepAtEnd,
    async replace(left) {
      if (left) show(left);
      await load();
    },
    focus: writing.focus,
    leave: () => following?.stop?.(),
  };
}

/** Whether the platform itself refused. After a gateway error (5xx) the request may still be carried out. */
function isAnswer(failure: unknown) {
  const { status } = readFailure(failure);
  return status > 0 && status < 500;
}
