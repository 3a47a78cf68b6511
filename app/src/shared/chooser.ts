// Types for the app's own chooser of folders and files, which opens if the system has none. The chooser's page gets the
// few calls of `ChooserDoor` instead of `qv2`. No other page gets them, since they list all files on this computer.

/** What the owner is asked to choose: a folder, existing files, or the path of a new file. */
export type Choice =
  { kind: 'folder' } | ({ kind: 'files' } & WantedFiles) | { kind: 'save'; suggestedPath: string };

/** The files that a page asks the owner to choose. Only on Linux: elsewhere the browser's own chooser opens. */
export interface WantedFiles {
  onlyOne?: boolean;
  /** File endings and types as in `<input accept>`, such as ".pdf" and "image/*". If missing, any file. */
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
  /** Whether the file has none of the wanted types (`accept`). It is then shown only together with hidden files. */
  isOther?: boolean;
}

export interface Listing {
  folder: string;
  parent: string | null;
  /** Folders first, then files, both in the order of their names. */
  entries: FolderEntry[];
  /** The path given to `list`, if it is a file. Then `folder` is the folder around the file. */
  file?: string;
}

export type ChooserRefusal = { refusal: 'missing' | 'forbidden' | 'taken' | 'bad_name' | 'failed' };

export interface ChooserDoor {
  start(): Promise<ChooserStart>;
  list(folder: string): Promise<Listing | ChooserRefusal>;
  /** Returns the content of the new folder. */
  makeFolder(parent: string, name: string): Promise<Listing | ChooserRefusal>;
  /** Returns the path for a file of that name, and whether something with that path exists already. */
  target(
    folder: string,
    name: string,
  ): Promise<{ path: string; holds: 'nothing' | 'file' | 'folder' } | ChooserRefusal>;
  /** Closes the chooser. An empty list means that the owner cancels. */
  finish(paths: string[]): Promise<void>;
}

/**
 * The name of the only function that the app gives to the chooser's page, and of the function's channel to the main
 * process. The function's first value names the `ChooserDoor` call.
 */
export const chooserChannel = 'qvChooser';
