// The app's own chooser of folders and files, for desktops that have none. Its page has no `qv2` but these few questions,
// and no other page has them: they show every name on this computer.

/** What the owner is asked to choose. */
export type Choice =
  { kind: 'folder' } | ({ kind: 'files' } & WantedFiles) | { kind: 'save'; suggestedPath: string };

/** Only Linux heeds these: elsewhere an input of a page opens the browser's own chooser. */
export interface WantedFiles {
  /** Else as many as the owner likes. */
  onlyOne?: boolean;
  /** Endings and types as a page names them, such as "image/*" and ".pdf"; with none every file will do. */
  accept?: string[];
}

export const chooserPlaces = ['home', 'documents', 'downloads', 'pictures', 'videos'] as const;

export interface ChooserStart {
  kind: Choice['kind'];
  onlyOne: boolean;
  folder: string;
  /** Suggested for the file to save. */
  name: string;
  places: { name: (typeof chooserPlaces)[number]; path: string }[];
}

export interface FolderEntry {
  name: string;
  path: string;
  isFolder: boolean;
  /** A file that isn't asked for: it shows among the hidden ones. */
  isOther?: boolean;
}

export interface Listing {
  folder: string;
  parent: string | null;
  /** Folders first, each kind by name. */
  entries: FolderEntry[];
  /** The path of the one that was asked for, when that was no folder. */
  file?: string;
}

export type ChooserRefusal = { refusal: 'missing' | 'forbidden' | 'taken' | 'bad_name' | 'failed' };

export interface ChooserDoor {
  start(): Promise<ChooserStart>;
  list(folder: string): Promise<Listing | ChooserRefusal>;
  /** Answers the new folder. */
  makeFolder(parent: string, name: string): Promise<Listing | ChooserRefusal>;
  /** Where a file of that name would be saved, and what stands there now. */
  target(
    folder: string,
    name: string,
  ): Promise<{ path: string; holds: 'nothing' | 'file' | 'folder' } | ChooserRefusal>;
  /** Closes the chooser; no path means that the owner cancels. */
  finish(paths: string[]): Promise<void>;
}

/** The page's function and its channel. The first value names the question. */
export const chooserChannel = 'qvChooser';
