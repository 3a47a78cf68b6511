// How a panel reads: its parts are built once, and every answer brings them up to date in place.
import './panel-read.css';
import type { Words } from '../shared/element.ts';
import { fill, h, type Child } from '../shared/h.ts';
import { rowsById, type LiveRow } from '../shared/rows-by-id.ts';
import { friendlyError } from '../words/failure-sentences.ts';
import type { WordKey } from '../words/lookup.ts';
import { failedNote, loadingNote } from './load-notes.ts';
import { oldNote } from './old-note.ts';

interface Reading<Answer> {
  /** What the loading note names. */
  name?: WordKey;
  /** Hidden until there is an answer, so a failure never looks like an empty list. */
  content: Child;
  /** The content shows an earlier answer already. */
  isKnown?: boolean;
  load(): Promise<Answer>;
  paint(answer: Answer): void;
}

export interface PanelRead {
  node: HTMLElement;
  /** At the opening and after a change. What is shown stays meanwhile, and after a failure is called old. Never fails. */
  read(): Promise<void>;
  /** For another question, such as another filter: what is shown doesn't answer it, and goes at once. */
  readAnew(): Promise<void>;
}

/** Only the newest read paints, and none once `node` has left the page. */
export function panelRead<Answer>({ name, content, isKnown, load, paint }: Reading<Answer>): PanelRead {
  const note = h('.panel-read-note', !isKnown && loadingNote(name));
  const shown = h('.panel-read-content', { hidden: !isKnown }, content);
  const node = h('.panel-read', { tabIndex: -1 }, note, shown);
  let latest = 0;

  function say(what: Child) {
    if (note.contains(document.activeElement)) node.focus({ preventScroll: true });
    fill(note, what);
  }

  async function read() {
    const own = ++latest;
    const isWanted = () => own === latest && node.isConnected;
    try {
      const answer = await load();
      if (!isWanted()) return;
      paint(answer);
      shown.hidden = false;
      say(null);
    } catch (failure) {
      if (isWanted())
        say(shown.hidden ? failedNote(failure, readAnew) : oldNote(() => friendlyError(failure), read));
    }
  }

  function readAnew() {
    if (shown.contains(document.activeElement)) node.focus({ preventScroll: true });
    shown.hidden = true;
    say(loadingNote(name));
    return read();
  }

  return { node, read, readAnew };
}

/** Rows kept by id, or the line `empty` while there is none. A new row gets its first `update` too. */
export function panelList<Item extends { id: string }>(build: (item: Item) => LiveRow<Item>, empty: Words) {
  const list = h('ul.panel-rows');
  const none = h('p.panel-none', { hidden: true }, empty);
  const node = h('.panel-list', { tabIndex: -1 }, list, none);
  const rows = rowsById<Item>(
    list,
    (item) => {
      const made = build(item);
      made.update?.(item);
      return made;
    },
    node,
  );
  return {
    node,
    show(items: readonly Item[]) {
      rows.show(items);
      none.hidden = items.length > 0;
    },
  };
}
