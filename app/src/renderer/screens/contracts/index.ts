// Contracts: the list, one contract, the editor, and the tabs for everything else in a workspace.
import './contracts.css';
import { button, h, livePart, note, screen, type MakingContext } from '../kits/making/index.ts';
import { adminViews } from './admin/index.ts';
import { datesViews } from './dates/index.ts';
import { detailView } from './detail/index.ts';
import { editorView } from './editor/index.ts';
import { errorWords, problem } from './errors.ts';
import { head, navigation, tabName, tabPlace } from './head.ts';
import { libraryViews } from './libraries/index.ts';
import { listView } from './list/index.ts';
import { errNote, loading, muted, type View } from './parts.ts';
import type { Tab } from './shell-state.ts';
import { openShell, shellForView, type Shell } from './shell.ts';
import { templatesView } from './templates/index.ts';
import { t, words as ownWords } from './words.ts';

const tabViews: Record<Tab, (shell: Shell) => View> = {
  contracts: listView,
  templates: templatesView,
  ...datesViews,
  ...libraryViews,
  ...adminViews,
};

function tabView(screen: Shell, tab: Tab): View {
  const { shell, leave } = shellForView(screen, () => tabName(tab));
  const view = tabViews[tab](shell);
  return {
    ...view,
    leave() {
      view.leave?.();
      leave();
    },
  };
}

function build(root: HTMLElement, ctx: MakingContext) {
  let failure: unknown;
  let shown: { key: string; view: View } | undefined;
  const places = new Map<string, number>();
  const scroller = () => root.closest('[data-screen]');
  const shell = openShell(ctx, draw);
  const { state } = shell;

  const top = head(shell);
  const nav = navigation(shell);
  const closeNotice = () => shell.notice('');
  const notice = livePart(
    'ct-notice',
    () => state.notice,
    () =>
      state.notice && [
        note(state.notice, 'ok'),
        button('', closeNotice, { icon: 'close', title: t('Close'), small: true }),
      ],
  );
  const body = h('.ct-body', { tabIndex: -1 });
  root.append(h('.ck-studio.contracts', top.node, nav.node, notice.node, body));

  const notEnabled = () =>
    h(
      '.ns-card',
      h('h2', t('Contracts are not enabled yet')),
      muted(
        t(
          'This module is isolated from the rest of the platform. Activation requires private storage, an encryption key and a signing certificate.',
        ),
      ),
    );

  /** The current view's key, and a function that makes the view. A new view is made only when the key has changed. */
  function front(): [name: string, make: () => View] {
    const { enabled, screen: place, wid, tab, detail, editor } = state;
    if (failure) return ['failed', () => ({ node: errNote(failure, start) })];
    if (enabled === undefined) return ['loading', () => ({ node: loading() })];
    if (!enabled) return ['off', () => ({ node: notEnabled() })];
    if (place === 'editor' && editor) return [`editor ${editor.key}`, () => editorView(shell, editor)];
    if (place === 'detail' && detail) return [`detail ${detail.id}`, () => detailView(shell)];
    if (!wid || tab === 'settings') return [`settings ${wid}`, () => tabView(shell, 'settings')];
    if ((tab === 'team' || tab === 'integrations') && !shell.canAdmin())
      return ['denied', () => ({ node: note(errorWords(problem('permission_denied')), 'error') })];
    return [`${tab} ${wid}`, () => tabView(shell, tab)];
  }

  function draw() {
    if (!ctx.alive) return;
    const hasFocus = () => root.contains(document.activeElement);
    const hadFocus = hasFocus();
    ctx.setPlace(`${t('Contracts')} · ${tabPlace(shell)}`);
    top.update();
    nav.update();
    notice.update();
    const [key, make] = front();
    const isNew = shown?.key !== key;
    if (isNew) {
      if (shown) places.set(shown.key, scroller()?.scrollTop ?? 0);
      shown?.view.leave?.();
      shell.readings.clear();
      shown = { key, view: make() };
      body.replaceChildren(shown.view.node);
    }
    shown!.view.update?.();
    // a list returns to its scroll position; other views begin at the top
    if (isNew) scroller()?.scrollTo({ top: state.screen === 'list' ? places.get(key) : 0 });
    if (hadFocus && !hasFocus()) body.focus({ preventScroll: true }); // the focused control is gone
  }

  async function start() {
    failure = undefined;
    draw();
    try {
      const enabled = await shell.api.isEnabled();
      if (enabled) {
        state.workspaces = await shell.api.workspaces();
        state.businesses = await shell.api.businesses().catch(() => []);
      }
      if (!ctx.alive) return;
      state.enabled = enabled;
    } catch (reason) {
      failure = reason;
      return draw();
    }
    state.wid = state.workspaces[0]?.id ?? '';
    if (!state.wid) state.tab = 'settings';
    const waiting = shell.waitingEditor();
    if (waiting && state.workspaces.some(({ id }) => id === waiting.wid)) shell.showEditor(waiting);
    else draw();
    await shell.reload();
  }

  ctx.every(15_000, async () => {
    const { screen: place, tab, items } = state;
    if (place === 'list' && tab === 'contracts' && items.length <= 100) await shell.reload();
  });
  ctx.every(6000, async () => {
    const { status = '' } = state.detail ?? {};
    if (['sent', 'in_progress', 'finalizing'].includes(status)) await shell.refreshDetail();
  });
  const refresh = () => {
    if (failure) return start();
    if (state.screen === 'detail') return shell.refreshDetail();
    if (state.screen !== 'list') return undefined;
    return Promise.all([readNames(), shell.reload(), ...[...shell.readings].map((read) => read())]);
  };
  /** Reads the names of workspaces and businesses. If that fails, the known names stay. */
  async function readNames() {
    const { workspaces, businesses } = shell.api;
    const found = await Promise.all([workspaces(), businesses()]).catch(() => undefined);
    if (!found || !ctx.alive) return;
    [state.workspaces, state.businesses] = found;
    shell.draw();
  }
  ctx.whenOutdated(refresh);
  void start();
  return { refresh };
}

export const { words, mount } = screen({ words: ownWords, mount: build });
