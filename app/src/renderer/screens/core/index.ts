// The Core: the one place where the owner talks with the business's agent manager and sees its agents at work.
import './core.css';
import './board.css';
import './large-view.css';
import './system-map.css';
import { failedNote } from '../../controls/load-notes.ts';
import { isComposing } from '../../shared/keys.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { iconEl } from '../../look/icons.ts';
import { fill, h, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { approvalWords } from './approvals.ts';
import { coreOrb } from './light/index.ts';
import { messageBox } from './message-box.ts';
import { coreNews, type Wanted } from './news.ts';
import { openParts } from './parts.ts';
import { tellAgent } from './large-view/tell-agent.ts';
import { plain } from './text.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const PANEL_KEY = 'core.panel';
const whileThere = { whileHidden: true };

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const news = coreNews();
  const stage = h('div.core-stage');
  const parts = openParts(ctx, root, stage, news);
  const { manager, thread, voice, team, mission, conversation, systems, board, largeView } = parts;
  const { calls, approvals, mode, pinned, past } = parts;

  const box = messageBox(ctx, say);
  const suggestions = box.suggest({
    agentId: () => manager.now()?.id ?? '',
    recent: () =>
      thread
        .rows()
        .filter(({ kind }) => kind === 'you' || kind === 'answer')
        .slice(-8)
        .map(({ kind, full }) => ({
          role: kind === 'you' ? 'user' : 'assistant',
          content: full.slice(0, 1200),
        })),
  });
  let light: ReturnType<typeof openLight>;

  const made = h('small');
  const galleryButton = h(
    'button.ghost',
    { type: 'button', dataset: { act: 'gallery' } },
    t('gallery'),
    made,
  );
  galleryButton.onclick = () => onStage(() => largeView.toggleGallery(galleryButton));
  const systemButton = h('button.ghost', { type: 'button', dataset: { act: 'map' } }, t('system'));
  systemButton.onclick = () => onStage(() => largeView.toggleSystem(systemButton));
  const panelButton = h('button.ghost', { type: 'button', dataset: { act: 'panel' } }, iconEl('panel', 18));
  panelButton.onclick = () => fold(!screen.classList.contains('solo'));
  const to = h('div.core-to', { hidden: true });
  const orb = h('div.core-orb', { ariaHidden: 'true' }, h('i'));
  box.node.prepend(...voice.before);
  box.node.append(voice.after);
  stage.append(board.wires, team.node, orb, board.node);
  const screen = h(
    'div.core-screen',
    { dataset: { mode: 'loading' } },
    h(
      'header.core-head',
      thread.status,
      team.count,
      h(
        'div.core-ways',
        systemButton,
        galleryButton,
        h(
          'button.ghost',
          { type: 'button', dataset: { act: 'past' }, onclick: past.show },
          t('conversations'),
        ),
        h('button.ghost', { type: 'button', dataset: { act: 'new' }, onclick: beginNew }, t('new_chat')),
        panelButton,
      ),
    ),
    h(
      'section.core-talk',
      { ariaLabel: t('logTitle') },
      pinned.node,
      thread.node,
      h('div.core-write', voice.notice, mode.node, to, box.node),
    ),
    h('div.core-side', stage, largeView.node),
  );

  const [whenWork, whenWays, whenTarget] = [whenDifferent(false), whenDifferent(), whenDifferent()];
  /** Called after every change. Each part redraws only what is different. */
  function paint() {
    pinned.paint();
    board.paint();
    largeView.paint();
    whenWork(board.hasWork(), () => {
      screen.classList.toggle('has-work', board.hasWork());
      team.place();
    });
    const [isLargeViewOpen, isGallery, isSystem] = [
      largeView.isOpen(),
      largeView.shows('gallery'),
      largeView.shows('system'),
    ];
    const [count, hasSystems] = [largeView.made(), systems.list().length > 0];
    whenWays([isLargeViewOpen, isGallery, isSystem, count, hasSystems], () => {
      screen.classList.toggle('peeking', isLargeViewOpen);
      stage.inert = isLargeViewOpen;
      galleryButton.ariaPressed = String(isGallery);
      systemButton.ariaPressed = String(isSystem);
      systemButton.hidden = !hasSystems;
      made.textContent = String(count || '');
    });
    const name = largeView.target()?.name;
    whenTarget(name, () => paintTarget(name));
  }

  /** Shows which agent gets the owner's words, if it isn't the agent manager. */
  function paintTarget(name: string | undefined) {
    to.hidden = !name;
    if (!name) return void fill(to);
    const hush = () => {
      largeView.talkToManager();
      box.focus();
    };
    const cross = h(
      'button.ghost.tiny-btn',
      { type: 'button', ariaLabel: t('close'), title: t('close'), onclick: hush },
      iconEl('close', 12),
    );
    fill(to, h('span', { dir: 'auto' }, t('toAgent', { agent: name })), cross);
  }

  /**
   * Sends the owner's words to the agent in the large view, or without one to the agent manager. `shown` is the text
   * for the log.
   */
  async function say(words: string, shown?: string) {
    const target = largeView.target();
    if (!target) return conversation.send(words, { shown });
    voice.quiet();
    void tellAgent({ calls, thread, conversation }, target, words);
    return true;
  }

  function beginNew() {
    conversation.goTo('');
    box.focus();
  }

  /** Hides the side with the agents and their work (the stage), or shows it again. */
  function fold(isFolded: boolean) {
    screen.classList.toggle('solo', isFolded);
    storeChoice(PANEL_KEY, isFolded ? 'closed' : 'open');
    const name = t(isFolded ? 'panelShow' : 'panelHide');
    Object.assign(panelButton, { title: name, ariaLabel: name });
    if (isFolded) largeView.leave();
  }

  /** Shows the stage first if it is hidden, since large views open on it. */
  function onStage(open: () => void) {
    if (screen.classList.contains('solo')) fold(false);
    open();
  }
  const showLarge = (wanted: Wanted) => onStage(() => largeView.show(wanted));

  /** If the animated light can't start, the sphere drawn with CSS stays. */
  function openLight() {
    const hidden = () => screen.matches('.has-work, .peeking, .solo');
    try {
      return coreOrb({
        stage,
        orb,
        nodes: team.orbit,
        state: () => ({ mode: thread.mode(), level: voice.level() * 6, hidden: hidden() }),
      });
    } catch (failure) {
      console.warn('The light did not start', failure);
      return undefined;
    }
  }

  news.changed.add(paint);
  news.wanted.add(showLarge);
  news.modeChanged.add((now) => {
    screen.dataset.mode = now;
    voice.paint();
  });
  news.answered.add(() => suggestions?.askNext());
  news.placed.add(() => light?.still());
  news.spoken.add(
    ({ text, shown, isLive }) => void (isLive ? conversation.send(text, { isLive }) : say(text, shown)),
  );
  news.recording.add(box.setDisabled);
  news.left.add(largeView.leave);
  news.systemNamed.add(systems.loadList);
  news.systemDone.add((id) => {
    const hasWaited = ownerWaits();
    ctx.later(1800, () => hasWaited() && !largeView.isOpen() && showLarge({ of: 'system', id }));
  });
  news.decided.add(({ approval, yes, run }) => {
    const words = plain(approvalWords(approval)).slice(0, 140);
    thread.add('step', `${t(yes ? 'approved' : 'declined')}: ${words}`);
    if (!yes || !run || approval.agent_id !== manager.now()?.id) return;
    mission.join(run);
    void conversation.follow(run, { isApproved: true });
  });

  fold(storedChoice(PANEL_KEY) === 'closed');
  thread.setMode('loading');
  thread.paint();
  root.append(screen); // added last, so that the browser lays it out only once
  // the animated light needs a WebGL context, which takes long to create, so the screen shows first
  const whenStanding = requestIdleCallback(() => (light = openLight()), { timeout: 500 });

  stage.onclick = ({ target }) => {
    if (!(target as Element).closest('button, a, input, textarea, dialog, .core-tile')) voice.quiet();
  };
  ctx.listen<KeyboardEvent>(document, 'keydown', (event) => {
    if (event.defaultPrevented || isComposing(event)) return;
    const isInDialog = document.querySelector('dialog:modal') !== null;
    if (event.key === 'Escape') {
      voice.quiet();
      if (!isInDialog) largeView.close();
      return;
    }
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    const isWriting = (event.target as Element).closest?.('input, textarea, video, [contenteditable]');
    if (step && !isInDialog && !isWriting && largeView.step((ctx.rtl ? -step : step) as 1 | -1))
      event.preventDefault();
  });
  const sizes = new ResizeObserver(() =>
    requestAnimationFrame(() => {
      board.layout();
      team.place();
    }),
  );
  sizes.observe(stage);
  ctx.onLeave(() => {
    sizes.disconnect();
    cancelIdleCallback(whenStanding);
    light?.destroy();
    ctx.window.previewPane.detach();
  });

  void mode.load();
  mission.restoreLast();
  void manager.found.then((found) => {
    if (ctx.signal.aborted) return;
    if (!found) {
      thread.setMode('error');
      thread.fail(failedNote(manager.failure(), () => ctx.window.buildAnew()));
      return;
    }
    thread.welcome();
    if (thread.mode() === 'loading') thread.setMode('idle');
    void conversation.sync();
    void past.readAhead();
  });
  void team.load();
  void approvals.load();
  ctx.every(5000, team.load, whileThere);
  void systems.loadList();
  ctx.every(7000, approvals.load, whileThere);
  ctx.every(7000, mode.follow, whileThere);
  ctx.whenOutdated(() => Promise.all([approvals.load(), mode.follow()]));
  ctx.every(12_000, () => (mission.runs().size ? systems.loadList() : undefined), whileThere);
  ctx.every(
    8000,
    () => {
      const id = systems.current();
      if (!largeView.shows('system') && (id || systems.hasNews()))
        return systems.load(id || (systems.list()[0]?.id ?? ''));
      return undefined;
    },
    whileThere,
  );
  ctx.every(
    1000,
    () => {
      thread.tick();
      board.tick();
    },
    whileThere,
  );

  return {
    refresh: () => Promise.all([team.load(), approvals.load(), mode.follow()]),
    placeOf: thread.place,
  };
}
