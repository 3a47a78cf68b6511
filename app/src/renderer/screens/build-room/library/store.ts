// The one writer of the owner's library. Each write begins with what is stored, and says whether it worked.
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

  /** Fails where the storage can't be read: what is in it must not be taken for nothing. */
  function read(): Library {
    const text = localStorage.getItem(key);
    const stored = text === null ? {} : parsed(text);
    if (typeof stored === 'object' && stored && !Array.isArray(stored)) return readLibrary(stored);
    // it may still hold the owner's work, so the next write must not take its place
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
    /** The last write failed, or nothing can be written. */
    get hasFailed() {
      return hasFailed || isUnreadable;
    },
    /** What was stored was no library. It is kept beside the new one. */
    get isSetAside() {
      return isSetAside;
    },
    onChange: changes.add,
    /** `change` alters the library that it is given, or answers false to refuse. True only for what is stored. */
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

/** There may be no room for both. */
function setAside(key: string, text: string) {
  localStorage.removeItem(key);
  try {
    storeWithRoomMade(`${key}:damaged:${Date.now()}`, text);
  } catch (failure) {
    localStorage.setItem(key, text);
    throw failure;
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
