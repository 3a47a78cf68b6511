// The Core: the one place where the owner talks with the business's agent manager and sees its agents at work.
import './core.css';
import './board.css';
import './peek.css';
import './system-map.css';
import { appInfo } from '../../shared/app-info.ts';
import { failedNote } from '../../controls/load-notes.ts';
import { isComposing } from '../../shared/keys.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { iconEl } from '../../look/icons.ts';
import { fill, h, type GhostHandle, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { approvalWords, openApprovals } from './approvals.ts';
import { openBoard } from './board/index.ts';
import { openMission } from './board/mission.ts';
import { openConversation, type Conversation } from './conversation/index.ts';
import { pastConversations } from './conversation/past-conversations.ts';
import { pinnedApprovals } from './conversation/pinned-approvals.ts';
import { openThread } from './conversation/thread.ts';
import { workMode } from './conversation/work-mode.ts';
import { coreOrb } from './light/index.ts';
import { findManager } from './manager.ts';
import { messageBox } from './message-box.ts';
import { openPeekView } from './peek/index.ts';
import { tellAgent } from './peek/tell-agent.ts';
import { siteAddresses } from './results/addresses.ts';
import { pagePictures } from './results/page-pictures.ts';
import { openProducts } from './results/products.ts';
import { smallViews } from './results/small-view.ts';
import { coreCalls } from './routes.ts';
import { systemCalls } from './system-map/calls.ts';
import { ofSystem, systemMap } from './system-map/map.ts';
import { phoneCalls } from './system-map/phone-dialog.ts';
import { openSystems } from './system-map/systems.ts';
import { systemViews } from './system-map/views.ts';
import { openTeam } from './team.ts';
import { plain } from './text.ts';
import { openVoice } from './voice/index.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const PANEL_KEY = 'core.panel';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const calls = coreCalls(ctx);
  const site = siteAddresses({ origin: ctx.webBase });
  void appInfo().then(({ second_site_domain }) => site.alsoAt(second_site_domain));

  const stage = h('div.core-stage');
  const whileThere = { whileHidden: true };
  let suggestions: GhostHandle | undefined;

  const thread = openThread(ctx, {
    openLink: (address, from) => showing(() => peek.openLink(address, from)),
    modeChanged(mode) {
      screen.dataset.mode = mode;
      voice.paint();
    },
    answered: () => suggestions?.askNext(),
    logChanged: () => pinned.paint(),
  });
  const manager = findManager(calls);
  const approvals = openApprovals(ctx, calls, {
    changed() {
      pinned.paint();
      board.paint();
      peek.paint();
    },
    decided(approval, yes, run) {
      thread.add(
        'step',
        `${t(yes ? 'approved' : 'declined')}: ${plain(approvalWords(approval)).slice(0, 140)}`,
      );
      const isManagers = approval.agent_id === manager.now()?.id;
      if (!yes || !run || !isManagers) return;
      mission.join(run);
      void conversation.follow(run, { isApproved: true });
    },
  });
  const team = openTeam(ctx, calls, {
    changed: () => {
      board.paint();
      pinned.paint();
    },
    placed: () => light?.still(),
    watch: (member, from) => showing(() => peek.watch(member, from)),
  });
  const mission = openMission(ctx, calls, team, site, {
    polled: () => conversation.sync(),
    changed() {
      board.paint();
      peek.paint();
    },
  });
  const voice = openVoice(
    { ctx, calls, thread, manager: manager.now },
    {
      delegate: (request) => void conversation.send(request, { isLive: true }),
      recorded: (text, shown) => void conversation.send(text, { shown }),
      recording: (isOn) => box.setDisabled(isOn),
    },
  );

  const conversation: Conversation = openConversation(
    { ctx, calls, thread, team, approvals, voice, manager, work: mission },
    {
      planChanged: () => board.paint(),
      tellAgentInFront(message) {
        const target = peek.target();
        if (!target) return false;
        voice.quiet();
        void tellAgent({ calls, thread, conversation }, target, message);
        return true;
      },
      systemNamed: () => void systems.loadList(),
      left: () => peek.leave(),
    },
  );

  const ownCalls = systemCalls(ctx);
  const products = openProducts(site, (card, kind) => {
    const system = systems.all().find(({ parts }) => parts.some(({ handoff }) => handoff === card.id));
    if (kind === 'social') return system?.posts.length ? ofSystem(system, 'posts') : undefined;
    return system?.phone?.name ? ofSystem(system, 'call') : undefined;
  });
  const systems = openSystems(
    { ctx, calls, systemCalls: ownCalls, mission, products },
    {
      listed() {
        systemButton.hidden = !systems.list().length;
        board.paint();
      },
      read() {
        if (!peek.shows('system')) board.paint();
        peek.paint();
      },
      note: (text, open) => thread.add('done', text, { open: open && (() => showing(open)) }),
      openAudience: (system) => peek.openProduct(ofSystem(system, 'audience')),
    },
  );
  const phone = phoneCalls(ctx, ownCalls, systems);
  const systemView = systemViews(
    ctx,
    (url) => views.source(url),
    () => phone,
  );
  const pages = pagePictures(ctx, root, {
    named(address, title) {
      if (title) products.pageNames.set(address, title);
      peek.paint();
    },
    blank: (address) => peek.isBlank(address),
  });
  const views = smallViews({
    ctx,
    products,
    pages,
    openLink: (address, from) => showing(() => peek.openLink(address, from)),
    ofSystem: ({ system, type }, isSmall) =>
      system && (type === 'posts' || type === 'call' || type === 'audience')
        ? systemView(type, system, isSmall)
        : undefined,
    failed() {
      board.paint();
      peek.paint();
    },
  });
  const board = openBoard(
    {
      ctx,
      stage,
      mission,
      team,
      approvals,
      products,
      views,
      plans: () => conversation.plans,
      system() {
        const id = systems.current();
        const system = systems.of(id);
        return id ? { id, audience: system?.audience && ofSystem(system, 'audience') } : undefined;
      },
    },
    {
      openCard: (card, from) => peek.openCard(card, from),
      openProduct: (product, from) => peek.openProduct(product, from),
      openSystem: (id) => peek.openSystem(id),
      finished: (id) => void ctx.later(1800, () => peek.isOpen() || peek.openSystem(id)),
      painted(hasWork) {
        if (screen.classList.contains('has-work') !== hasWork) {
          screen.classList.toggle('has-work', hasWork);
          team.place();
        }
        countMade();
      },
    },
  );
  const peek = openPeekView(
    {
      ctx,
      stage,
      calls,
      mission,
      team,
      approvals,
      board,
      products,
      views,
      pages,
      manager: manager.now,
      conversation: conversation.id,
      systems,
      makeMap: (id, open) => systemMap({ ctx, systems, systemCalls: ownCalls, phone, views }, id, { open }),
    },
    {
      changed(isOpen) {
        screen.classList.toggle('peeking', isOpen);
        stage.inert = isOpen;
        galleryButton.ariaPressed = String(peek.shows('gallery'));
        systemButton.ariaPressed = String(peek.shows('system'));
        countMade();
        paintTarget();
      },
    },
  );

  const mode = workMode(ctx, calls, () => pinned.paint());
  const pinned = pinnedApprovals(approvals, team.nameOf, () => ({
    isOnBoard: board.shows,
    runs: mission.runs(),
    requestAt: thread.requestAt(),
    workMode: mode.mode(),
    isLogEmpty: !thread.rows().length,
  }));
  const past = pastConversations(ctx, calls, manager.found, {
    current: conversation.id,
    open: conversation.reopen,
  });

  const box = messageBox(ctx, (text) => conversation.send(text));
  box.node.prepend(...voice.before);
  box.node.append(voice.after);
  suggestions = box.suggest({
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

  const to = h('div.core-to', { hidden: true });
  const whenTarget = whenDifferent();
  const paintTarget = () =>
    whenTarget(peek.target()?.name, () => {
      const name = peek.target()?.name;
      to.hidden = !name;
      if (!name) return void fill(to);
      const hush = () => {
        peek.hushTarget();
        box.focus();
      };
      const cross = h(
        'button.ghost.tiny-btn',
        { type: 'button', ariaLabel: t('close'), title: t('close'), onclick: hush },
        iconEl('close', 12),
      );
      fill(to, h('span', { dir: 'auto' }, t('toAgent', { agent: name })), cross);
    });

  const made = h('small');
  const countMade = () => {
    const count = String(peek.made() || '');
    if (made.textContent !== count) made.textContent = count;
  };
  const galleryButton = h(
    'button.ghost',
    { type: 'button', ariaPressed: 'false', dataset: { act: 'gallery' } },
    t('gallery'),
    made,
  );
  galleryButton.onclick = () => showing(() => peek.toggleGallery(galleryButton));
  const systemButton = h(
    'button.ghost',
    {
      type: 'button',
      hidden: true,
      ariaPressed: 'false',
      dataset: { act: 'map' },
      onclick: () => showing(() => peek.toggleSystem(systemButton)),
    },
    t('system'),
  );
  const panelButton = h('button.ghost', { type: 'button', dataset: { act: 'panel' } }, iconEl('panel', 18));
  panelButton.onclick = () => fold(!screen.classList.contains('solo'));

  const header = h(
    'header.core-head',
    thread.status,
    team.count,
    h(
      'div.core-ways',
      systemButton,
      galleryButton,
      h('button.ghost', { type: 'button', dataset: { act: 'past' }, onclick: past.show }, t('chats')),
      h('button.ghost', { type: 'button', dataset: { act: 'new' }, onclick: beginNew }, t('newChat')),
      panelButton,
    ),
  );
  function beginNew() {
    conversation.goTo('');
    box.focus();
  }
  const talk = h(
    'section.core-talk',
    { ariaLabel: t('logTitle') },
    pinned.node,
    thread.node,
    h('div.core-write', voice.notice, mode.node, to, box.node),
  );
  const orb = h('div.core-orb', { ariaHidden: 'true' }, h('i'));
  stage.append(board.wires, team.node, orb, board.node);
  const screen = h(
    'div.core-screen',
    { dataset: { mode: 'loading' } },
    header,
    talk,
    h('div.core-side', stage, peek.node),
  );
  fold(storedChoice(PANEL_KEY) === 'closed');
  thread.setMode('loading');
  thread.paint();
  root.append(screen); // what is painted before this is measured only once
  let light: ReturnType<typeof openLight>;
  // a graphics context takes longer than everything else here, so the screen stands before it
  const whenStanding = requestIdleCallback(() => (light = openLight()), { timeout: 500 });

  /** Without it the styled sphere stands in the middle. */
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

  /** The stage is folded away, or shown. */
  function fold(isFolded: boolean) {
    screen.classList.toggle('solo', isFolded);
    storeChoice(PANEL_KEY, isFolded ? 'closed' : 'open');
    const name = t(isFolded ? 'panelShow' : 'panelHide');
    Object.assign(panelButton, { title: name, ariaLabel: name });
    if (isFolded) peek.leave();
  }

  /** What opens large needs the stage. */
  function showing(open: () => void) {
    if (screen.classList.contains('solo')) fold(false);
    open();
  }

  stage.onclick = ({ target }) => {
    if (!(target as Element).closest('button, a, input, textarea, dialog, .core-tile')) voice.quiet();
  };
  ctx.listen<KeyboardEvent>(document, 'keydown', (event) => {
    if (event.defaultPrevented || isComposing(event)) return;
    const isInDialog = document.querySelector('dialog:modal') !== null;
    if (event.key === 'Escape') {
      voice.quiet();
      if (!isInDialog) peek.close();
      return;
    }
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    const isWriting = (event.target as Element).closest?.('input, textarea, video, [contenteditable]');
    if (step && !isInDialog && !isWriting && peek.step((ctx.rtl ? -step : step) as 1 | -1))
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
  mission.comeBack();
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
  ctx.every(12_000, () => (mission.runs().size ? systems.loadList() : undefined), whileThere);
  ctx.every(
    8000,
    () => {
      const id = systems.current();
      if (!peek.shows('system') && (id || systems.hasNews()))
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
    refresh: () => Promise.all([team.load(), approvals.load()]),
    placeOf: thread.place,
  };
}
