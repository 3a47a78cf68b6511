// The Business Brain: the owner's notebooks, the meetings that feed them, and a recorder.
import './brain.css';
import { tabBar } from '../../controls/tabs.ts';
import { troubleNote } from '../../controls/old-note.ts';
import { button } from '../../shared/element.ts';
import { fill, h, type MountedScreen, type ScreenContext } from '../host/index.ts';
import type { Brain, ScreenTab } from './brain.ts';
import { openAccessLog } from './governance/access-log.ts';
import { openFailedSources } from './governance/failed-sources.ts';
import { openBin } from './library/bin.ts';
import { libraryChanges } from './library/changes.ts';
import { libraryHome } from './library/home.ts';
import { meetingsView } from './meetings/meetings.ts';
import { sendInto } from './notebook/add-sources.ts';
import { notebookView, type NotebookView } from './notebook/notebook.ts';
import { recorderPanel } from './recorder/recorder.ts';
import { mayDiscard } from './recorder/recorder-sheet.ts';
import { clockText, findRecording, keepRecording, waitingRecording } from './recorder/recording.ts';
import { brainRoutes } from './routes/index.ts';
import { openWebhooks } from './webhooks/webhooks.ts';
import { t } from './words.ts';

export { words } from './words.ts';

interface View {
  node: HTMLElement;
  reload?(): unknown;
  enter?(): void;
  leave?(): void;
}

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const body = h('.brain-body', { tabIndex: -1 });
  const offer = h('.brain-offer');
  const brain: Brain = {
    ctx,
    box: root,
    routes: brainRoutes(ctx),
    library: {
      held: { notebooks: [], folders: [], bin: { enabled: false, items: [] } },
      folder: '',
      reload: async () => home.reload(),
    },
    administrator: { is: false },
    openNotebook,
    stillHere() {
      const own = view;
      return () => view === own;
    },
    notebookRenamed: ({ id, title }) => void (notebook?.id === id && notebook.showTitle(title)),
    notebookDeleted: (id) => void (notebook?.id === id && go('notebooks')),
    show: (tab) => bar.select(tab),
    offerRecording,
    async attempt(act) {
      try {
        await act();
        return true;
      } catch (failure) {
        ctx.toastFailure(failure);
        return false;
      }
    },
  };
  const changes = libraryChanges(brain);
  const home = libraryHome(brain, changes, {
    openBin: () => openBin(brain),
    openWebhooks: () => openWebhooks(brain, changes),
    openAccessLog: () => openAccessLog(brain),
    openFailedSources: () => openFailedSources(brain),
  });
  const recorder = recorderPanel(brain);
  const recordView: View = {
    node: h('.ns-page', h('div', h('h2', t('record_meeting')), h('p.muted', t('record_sub'))), recorder.node),
  };
  let meetings: ReturnType<typeof meetingsView> | undefined;
  let notebook: NotebookView | undefined;
  let tab: ScreenTab = 'notebooks';
  let view: View = home;
  const scrolled = new WeakMap<View, number>();

  const bar = tabBar(
    (['notebooks', 'meetings', 'record'] as const).map((id) => ({ id, label: t(`tab_${id}`) })),
    ({ id }) => void choose(id),
  );

  /** Returns whether the recorder may be left. During a recording the owner has to agree to discard it. */
  async function mayLeaveRecorder() {
    if (notebook || tab !== 'record' || !recorder.isBusy()) return true;
    markTab('record');
    if (!(await mayDiscard(brain))) return false;
    recorder.discard();
    return true;
  }

  async function choose(wanted: ScreenTab) {
    if (wanted === 'record' || (await mayLeaveRecorder())) go(wanted);
  }

  /** Opens another screen. The button only looks like a tab: if it were one, the arrow keys would leave this screen. */
  async function openContracts() {
    if (await mayLeaveRecorder()) void ctx.window.openScreen('contracts');
  }

  const viewOf = (tab: ScreenTab): View => {
    if (tab === 'meetings') return (meetings ??= meetingsView(brain));
    return tab === 'record' ? recordView : home;
  };

  function go(wanted: ScreenTab) {
    const isSame = view === viewOf(wanted);
    notebook?.close();
    notebook = undefined;
    tab = wanted;
    markTab(tab);
    if (!isSame) showView(viewOf(tab));
  }

  /** Replaces the view on display. Each view keeps its state and its scroll position. */
  function showView(next: View, isNew = false) {
    scrolled.set(view, root.scrollTop);
    const hadFocus = body.contains(document.activeElement);
    view.leave?.();
    view = next;
    fill(body, next.node);
    root.scrollTop = scrolled.get(next) ?? 0;
    next.enter?.();
    // the focused element was in the old view, so the new view gets the focus
    if (hadFocus && !body.contains(document.activeElement)) body.focus({ preventScroll: true });
    if (!isNew) void next.reload?.();
  }

  function openNotebook(link: { id: string; title: string }) {
    notebook?.close();
    notebook = notebookView(brain, changes, link, () => go(tab));
    markTab('');
    showView(notebook, true);
  }

  /** While a notebook is open, no tab is selected, but the Tab key still reaches the last selected tab. */
  function markTab(id: ScreenTab | '') {
    for (const button of bar.node.querySelectorAll<HTMLElement>('[role=tab]')) {
      button.ariaSelected = String(button.dataset.tab === id);
      button.tabIndex = button.dataset.tab === (id || tab) ? 0 : -1;
    }
  }

  function offerRecording() {
    const recording = waitingRecording(ctx);
    if (!recording?.sound.pieces.length || recording.isInRecorder) return void fill(offer);
    const save = () => {
      go('record');
      fill(offer);
      void recorder.save(recording);
    };
    const discard = async () => {
      const question = t('confirm_discard_recording');
      if (!(await ctx.confirm(question, { ok: t('discard'), danger: true }))) return;
      keepRecording(ctx);
      fill(offer);
    };
    fill(
      offer,
      troubleNote(
        t('recording_waits', { length: clockText(recording.ms) }),
        h('.ns-row', button('', t('discard'), discard), button('primary', t('save'), save)),
      ),
    );
  }

  /** Files pasted outside a text field go into the open notebook or the library, not to the chat. */
  function onPaste(event: ClipboardEvent) {
    const files = [...(event.clipboardData?.files ?? [])];
    const isTyping = document.activeElement?.matches('input, textarea, [contenteditable]');
    if (!files.length || isTyping || event.defaultPrevented) return;
    const given = { files, unreadable: 0 };
    if (notebook) void sendInto(brain, notebook.book, given);
    else if (view === home) void home.takeFiles(given);
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  document.addEventListener('paste', onPaste, { capture: true, signal: ctx.signal });
  const contracts = button('ns-tab', t('contracts_title'), openContracts);
  root.append(h('.brain-top', h('.brain-tabs', bar.node, contracts), offer), body);
  markTab('notebooks');
  fill(body, home.node);
  offerRecording();
  void findRecording(ctx).then(() => ctx.signal.aborted || offerRecording());
  return {
    refresh: () => view.reload?.(),
    placeOf: () => notebook?.placeOf() ?? t(`tab_${tab}`),
  };
}
