// Types for the app's own chooser of folders and files, for desktops without one. Its page gets these few calls instead
// of `qv2`. No other page gets them, since they list all files on this computer.

/** What the owner is asked to choose. */
export type Choice =
  { kind: 'folder' } | ({ kind: 'files' } & WantedFiles) | { kind: 'save'; suggestedPath: string };

/** Used only on Linux: elsewhere a file input opens the browser's own chooser. */
export interface WantedFiles {
  /** Whether the owner may choose only one file. */
  onlyOne?: boolean;
  /** Endings and types as in `<input accept>`, such as "image/*" and ".pdf". All files if missing. */
  accept?: string[];
}

export const chooserPlaces = ['home', 'documents', 'downloads', 'pictures', 'videos'] as const;

export interface ChooserStart {
  kind: Choice['kind'];
  onlyOne: boolean;
  folder: string;
  /** The suggested name of the file to save. */
  name: string;
  places: { name: (typeof chooserPlaces)[number]; path: string }[];
}

export interface FolderEntry {
  name: string;
  path: string;
  isFolder: boolean;
  /** A file of another type than asked for. It is shown only together with hidden files. */
  isOther?: boolean;
}

export interface Listing {
  folder: string;
  parent: string | null;
  /** Folders first, each kind by name. */
  entries: FolderEntry[];
  /** The asked path if it is a file. Then `folder` is the one around it. */
  file?: string;
}

export type ChooserRefusal = { refusal: 'missing' | 'forbidden' | 'taken' | 'bad_name' | 'failed' };

export interface ChooserDoor {
  start(): Promise<ChooserStart>;
  list(folder: string): Promise<Listing | ChooserRefusal>;
  /** Returns the new folder. */
  makeFolder(parent: string, name: string): Promise<Listing | ChooserRefusal>;
  /** The path for a file of that name, and what is there already. */
  target(
    folder: string,
    name: string,
  ): Promise<{ path: string; holds: 'nothing' | 'file' | 'folder' } | ChooserRefusal>;
  /** Closes the chooser; no path means that the owner cancels. */
  finish(paths: string[]): Promise<void>;
}

/** The name of the page's function and of its channel. The first value sent names the call. */
export const chooserChannel = 'qvChooser';
