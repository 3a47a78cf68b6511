// The only code that writes the library: the owner's folders, saved requests, notes and reviews, see `record.ts`. Each
// write starts from what is stored, and tells whether it worked.
import { parsed } from '../../../../shared/json-text.ts';
import { listeners } from '../../../shared/listeners.ts';
import { storeWithRoomMade } from '../../../shared/stored-choices.ts';
import { libraryText, readLibrary, type Library } from './record.ts';

export type LibraryStore = ReturnType<typeof openLibrary>;

export function openLibrary(account: string) {
  const key = `qve.workroom.library.v1:${encodeURIComponent(account)}`;
  const changes = listeners();
  let isUnreadable = false;
  let hasFailed = false;
  let isSetAside = false;
  let library = readLibrary({});

  /** Throws if the storage can't be read, which must not be mistaken for an empty library. */
  function read(): Library {
    const text = localStorage.getItem(key);
    const stored = text === null ? {} : parsed(text);
    if (typeof stored === 'object' && stored && !Array.isArray(stored)) return readLibrary(stored);
    // a damaged library may still hold the owner's work, so it must not be overwritten
    setAside(key, text ?? '');
    isSetAside = true;
    return readLibrary({});
  }

  function refresh() {
    try {
      library = read();
      isUnreadable = false;
    } catch {
      isUnreadable = true;
    }
  }
  if (account) refresh();

  return {
    get current(): Readonly<Library> {
      return library;
    },
    /** Whether the last write failed, or the storage can't be read. */
    get hasFailed() {
      return hasFailed || isUnreadable;
    },
    /** Whether the stored library was damaged, so that it was set aside and a new one begun. */
    get isSetAside() {
      return isSetAside;
    },
    onChange: changes.add,
    /** `change` edits the library that it gets, or returns false to refuse. Returns whether the change was stored. */
    update(change: (library: Library) => unknown): boolean {
      hasFailed = true;
      try {
        const next = account ? read() : undefined;
        if (next && change(next) !== false) {
          storeWithRoomMade(key, libraryText(next));
          library = next;
          hasFailed = isUnreadable = false;
        }
      } catch (failure) {
        console.warn('The library was not written', failure);
      }
      changes.tell();
      return !hasFailed;
    },
  };
}

/** Stores a damaged library under another key. Removes the old entry first: there may be no space for two copies. */
function setAside(key: string, text: string) {
  localStorage.removeItem(key);
  try {
    storeWithRoomMade(`${key}:damaged:${Date.now()}`, text);
  } catch (failure) {
    localStorage.setItem(key, text);
    throw failure;
  }
}
