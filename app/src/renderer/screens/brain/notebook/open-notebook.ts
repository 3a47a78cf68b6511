// The state of the open notebook, which its tabs share. Once the notebook is closed, late answers change nothing.
import { isEqual } from '../../../shared/is-equal.ts';
import { lifeOf, loadedView, type Child, type LoadedView } from '../../host/index.ts';
import type { Brain, NotebookLink } from '../brain.ts';
import type { NotebookAnswer } from '../routes/index.ts';
import { t } from '../words.ts';
import { isWorkedOn } from './source-facts.ts';

const POLL_MS = 3000;
/**
 * With more sources than this, polling reads the whole notebook only if the overview suggests that a source is done.
 */
const MOST_READ_WHOLE = 200;
/** If the overview of a large notebook has no counts of sources, the notebook is read whole at least this often. */
const LONGEST_UNREAD_MS = 60_000;

export interface OpenNotebook extends NotebookLink {
  /** Timers and listeners here end when the notebook is closed, not only when the screen is left. */
  life: ReturnType<typeof lifeOf>;
  signal: AbortSignal;
  data: NotebookAnswer;
  reload(): Promise<void>;
  showTab(id: string): void;
  showSource(id: string): void;
}

export function openNotebookState(brain: Brain, notebook: NotebookLink) {
  const { ctx, routes } = brain;
  const closing = new AbortController();
  const life = lifeOf(closing.signal);
  const begin = life.newest();
  let view: LoadedView<NotebookAnswer> | undefined;
  let isShown = false;
  let loading = 0;
  let loadedAt = 0;
  /** When the whole notebook was last read, by `read` or by a poll. */
  let readAt = 0;
  let stopPoll: (() => void) | undefined;

  const book: OpenNotebook = {
    ...notebook,
    life,
    signal: closing.signal,
    data: { sources: [], notes: [], overview: undefined },
    reload: async () => (closing.signal.aborted ? undefined : view?.reload()),
    showTab() {},
    showSource() {},
  };

  /** Reads the notebook. `show` runs whenever the notebook has changed, and returns what to display. */
  function start(show: () => Child) {
    let node: Child;
    view = loadedView(ctx, {
      key: `nb:${notebook.id}`,
      load: read,
      failed: t('notebook_failed'),
      paint(answer: NotebookAnswer) {
        if (closing.signal.aborted || (isShown && isEqual(answer, book.data))) return node;
        isShown = true;
        book.data = answer;
        node = show();
        keepUp();
        return node;
      },
    });
    return view.node;
  }

  async function read() {
    loading++;
    begin(); // the result of a poll that is still running would be older, so it is ignored
    try {
      return await routes.readNotebook(notebook.id);
    } finally {
      loading--;
      loadedAt = readAt = performance.now();
    }
  }

  /** Polls while the platform processes sources or writes the overview. */
  function keepUp() {
    const { sources, overview } = book.data;
    const isBusy = sources.some(isWorkedOn) || !!overview?.isGenerating;
    if (isBusy) stopPoll ??= life.every(POLL_MS, poll, { whileHidden: true });
    else if (stopPoll) {
      stopPoll();
      stopPoll = undefined;
      void view?.reload(); // also remembers the finished notebook for the next visit, which `poll` doesn't
    }
  }

  async function poll() {
    if (loading) return;
    const isWanted = begin();
    try {
      const answer = await readNews();
      if (isWanted()) view?.repaint(answer);
    } catch {
      // if one poll fails, the next may succeed
    }
  }

  async function readNews(): Promise<NotebookAnswer> {
    const { data } = book;
    const hasCounts = data.overview?.processing_count !== undefined;
    // without counts, reads the whole notebook after 3 seconds, 6, 12 and so on: less often while a source takes long
    const isDue = performance.now() - readAt >= Math.min(readAt - loadedAt, LONGEST_UNREAD_MS);
    if (data.sources.length > MOST_READ_WHOLE && (hasCounts || !isDue)) {
      const overview = await routes.readOverview(notebook.id);
      if (isEqual(progressOf(overview), progressOf(data.overview))) return { ...data, overview };
    }
    try {
      return await routes.readNotebook(notebook.id);
    } finally {
      readAt = performance.now();
    }
  }

  // the notebook closes when the owner leaves the screen, or when `close` is called
  const close = ctx.onLeave(() => closing.abort());
  return { book, start, close };
}

/** What changes in the overview when a source is done. */
const progressOf = (overview: NotebookAnswer['overview']) => [
  overview?.ready_count,
  overview?.processing_count,
  overview?.failed_count,
  overview?.isGenerating,
];
