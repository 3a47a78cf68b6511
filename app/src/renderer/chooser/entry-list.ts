// The content of a folder as a list, with the mouse and keyboard behaviour of a file manager.
import type { FolderEntry } from '../../shared/chooser.ts';
import { keyName } from '../../shared/shortcut-keys.ts';
import { iconEl } from '../look/icons.ts';
import { el } from '../shared/element.ts';

interface EntryListOptions {
  takesSeveral: boolean;
  onSelect(): void;
  /** Called on a double click or Enter. */
  onOpen(entry: FolderEntry): void;
}

export type EntryList = ReturnType<typeof makeEntryList>;

const typingPause = 800;

export function makeEntryList(list: HTMLElement, { takesSeveral, onSelect, onOpen }: EntryListOptions) {
  let entries: FolderEntry[] = [];
  let rows: HTMLElement[] = [];
  let selected = new Set<number>();
  let current = -1;
  /** The row from which Shift selects a range. */
  let anchor = 0;
  let typed = { text: '', time: 0 };

  function select(wanted: Iterable<number>) {
    for (const at of selected) rows[at]?.setAttribute('aria-selected', 'false');
    selected = new Set(wanted);
    for (const at of selected) rows[at]?.setAttribute('aria-selected', 'true');
    onSelect();
  }

  function goTo(at: number) {
    rows[current]?.classList.remove('current');
    current = at;
    rows[at]?.classList.add('current');
    rows[at]?.scrollIntoView({ block: 'nearest' });
    list.setAttribute('aria-activedescendant', rows[at]?.id ?? '');
  }

  function pick(at: number, how: 'alone' | 'range' | 'toggle') {
    if (!rows[at]) return;
    goTo(at);
    if (takesSeveral && how === 'range') {
      return select(
        Array.from({ length: Math.abs(at - anchor) + 1 }, (_, step) => Math.min(at, anchor) + step),
      );
    }
    anchor = at;
    if (how === 'toggle' && selected.has(at)) select([...selected].filter((one) => one !== at));
    else select(takesSeveral && how === 'toggle' ? [...selected, at] : [at]);
  }

  function openCurrent() {
    const entry = entries[current];
    if (entry) onOpen(entry);
  }

  /** Selects the first name that begins with the letters typed in quick succession. */
  function find({ key, timeStamp }: KeyboardEvent) {
    typed = {
      text: (timeStamp - typed.time < typingPause ? typed.text : '') + key.toLowerCase(),
      time: timeStamp,
    };
    pick(
      entries.findIndex(({ name }) => name.toLowerCase().startsWith(typed.text)),
      'alone',
    );
  }

  const rowAt = ({ target }: Event) => rows.findIndex((row) => row.contains(target as Node));
  list.ariaMultiSelectable = String(takesSeveral);
  list.addEventListener('click', (event) => {
    const at = rowAt(event);
    if (at < 0) select([]);
    else pick(at, event.shiftKey ? 'range' : event.ctrlKey || event.metaKey ? 'toggle' : 'alone');
  });
  list.addEventListener('dblclick', (event) => rowAt(event) >= 0 && openCurrent());
  list.addEventListener('keydown', (event) => {
    if (event.altKey) return;
    const command = event.ctrlKey || event.metaKey;
    const last = rows.length - 1;
    const steps = {
      ArrowDown: current + 1,
      ArrowUp: current - 1,
      PageDown: current + 10,
      PageUp: current - 10,
      Home: 0,
      End: last,
    };
    const step: number | undefined = Reflect.get(steps, event.key);
    if (step !== undefined) {
      const at = Math.max(0, Math.min(last, step));
      if (command) goTo(at);
      else pick(at, event.shiftKey ? 'range' : 'alone');
    } else if (event.key === 'Enter' && !command && entries[current]) openCurrent();
    else if (event.key === ' ' && event.timeStamp - typed.time > typingPause)
      pick(Math.max(0, current), 'toggle');
    else if (command && keyName(event) === 'A') select(takesSeveral ? rows.keys() : selected);
    else if (!command && event.key.length === 1) find(event);
    else return;
    event.preventDefault();
  });

  return {
    /** Shows new entries. The arrow keys continue from the entry with the path `from`. */
    show(next: FolderEntry[], from = '') {
      entries = next;
      rows = next.map(drawRow);
      list.replaceChildren(...rows);
      list.scrollTop = anchor = 0;
      typed = { text: '', time: 0 };
      goTo(next.findIndex(({ path }) => path === from));
      select([]);
    },
    /** Selects the entry with this path, if it is listed. */
    choose: (path: string) =>
      pick(
        entries.findIndex((entry) => entry.path === path),
        'alone',
      ),
    selected: () => entries.filter((_, at) => selected.has(at)),
  };
}

function drawRow({ name, isFolder }: FolderEntry, at: number): HTMLElement {
  const row = el('div', isFolder ? 'list-row folder' : 'list-row');
  Object.assign(row, { id: `entry-${at}`, role: 'option', ariaSelected: 'false' });
  row.append(iconEl(isFolder ? 'folder' : 'file', 16), el('bdi', '', name));
  return row;
}
