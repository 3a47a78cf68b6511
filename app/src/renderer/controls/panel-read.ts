// How a panel loads its data: the panel's elements are built once, and each read updates them in place.
import './panel-read.css';
import { newest } from '../../shared/late-answers.ts';
import type { Words } from '../shared/element.ts';
import { fill, h, type Child } from '../shared/h.ts';
import { grownList } from '../shared/long-list.ts';
import { rowsById, type LiveRow } from '../shared/rows-by-id.ts';
import { friendlyError } from '../words/failure-sentences.ts';
import type { WordKey } from '../words/lookup.ts';
import { failedNote, loadingNote } from './load-notes.ts';
import { oldNote } from './old-note.ts';

interface Reading<Answer> {
  /** What is loading, for the text "Loading …". */
  name?: WordKey;
  /** Hidden until data has been loaded once, so that a failure never looks like an empty list. */
  content: Child;
  /** Whether the content already shows data from an earlier read. */
  isKnown?: boolean;
  load(): Promise<Answer>;
  paint(answer: Answer): void;
}

export interface PanelRead {
  node: HTMLElement;
  /** Call it when the panel opens and after a change. If the read fails, the old content stays, marked as old. */
  read(): Promise<void>;
  /** Call it after a change that the list already shows. Repeats a read under way, whose answer may lack the change. */
  outdate(): void;
  /** Call it when other data is wanted, as after a new filter was chosen. The old content is hidden at once. */
  readAnew(): Promise<void>;
}

/** A panel's content. Shows only what the newest read brings, and nothing once `node` has left the page. */
export function panelRead<Answer>({ name, content, isKnown, load, paint }: Reading<Answer>): PanelRead {
  const note = h('.panel-read-note', !isKnown && loadingNote(name));
  const shown = h('.panel-read-content', { hidden: !isKnown }, content);
  const node = h('.panel-read', { tabIndex: -1 }, note, shown);
  const begin = newest();
  let isReading = false;

  function say(what: Child) {
    if (note.contains(document.activeElement)) node.focus({ preventScroll: true });
    fill(note, what);
  }

  async function read() {
    const isNewest = begin();
    const isWanted = () => isNewest() && node.isConnected;
    isReading = true;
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
    if (isNewest()) isReading = false;
  }

  function readAnew() {
    if (shown.contains(document.activeElement)) node.focus({ preventScroll: true });
    shown.hidden = true;
    say(loadingNote(name));
    return read();
  }

  const outdate = () => void (isReading && read());
  return { node, read, readAnew, outdate };
}

/** A list that keeps each item's row when it shows newer items. Without items it shows the text `empty`. */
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
  const drawn = grownList(list, rows.show);
  return {
    node,
    show(items: readonly Item[]) {
      drawn.show(items);
      none.hidden = items.length > 0;
    },
  };
}
