/** The folders in which agents' programs run, or did recently, and what is known of each: see `step-watch.ts`. */
import type { Note } from '../foundation/leftovers.ts';
import type { ProgramsSeen, WrittenSoFar } from '../foundation/programs-using-files.ts';
import { pathBelow } from '../foundation/real-path.ts';
import type { WritingBeside } from '../foundation/writing-beside.ts';
import type { Written } from '../foundation/written-by-ended.ts';
import type { FolderIdentity } from './deleted-folder.ts';
import type { FurtherNames } from './joined-files.ts';
import type { Marks } from './marks.ts';
import type { Journal, Journals } from './old-journals.ts';
import type { FileState } from './step-changes.ts';

/** During a command shorter than this, changes by the owner are unlikely. */
export const MOMENT_MS = 2000;

/** A command or other program that an agent runs in a folder. */
export interface Step {
  owner_id: string;
  conversation_id: string;
  run_id?: string;
  /** The id of the restore point taken before this step; empty if there is none. */
  point: string;
  /**
   * The id of the folder's newest restore point, if it was taken because the owner had worked in the folder since
   * `point`.
   */
  again?: string | undefined;
  beganAt: number;
  /** How much each process had written when the step began. Empty after a crash: the process ids may be reused then. */
  before: WrittenSoFar;
  /** Programs of the owner that used the folder during the step, maybe editors that are closed by now. */
  seen: Promise<ProgramsSeen>;
  /** When the step's command began and ended, in milliseconds since 1970. */
  ran?: { from: number; until: number; wrote?: Written | undefined };
  /** Tells which files programs of the owner may have written meanwhile. Missing if none uses the folder. */
  writing?: Promise<WritingBeside | undefined>;
  /** Tells which files programs of the owner have saved meanwhile, if the command `worksElsewhere`. */
  saving?: Saving;
  /** Somebody else than agents may have changed files in the folder during the step. */
  sawOthers?: true;
  /** The command was started to go on in the background, as servers do. */
  goesOn?: boolean | undefined;
  /** The command packs files with a program that refuses those with two hard links; see `Watched.held`. */
  needsOneName?: boolean;
  /**
   * Any change may be somebody else's work: the command plainly brings changes from other computers, or the agent has the
   * owner's keyboard and mouse.
   */
  bringsOthersWork?: boolean;
  /**
   * The command works in another folder, such as a private copy of this one, and isn't expected to change anything here.
   * It may do so by a path in the settings there.
   */
  worksElsewhere?: boolean;
  /** The command works in a private copy of this folder. */
  worksInCopy?: boolean;
  /**
   * The files in this folder that programs in the background had open at the last checks, if the command
   * `worksElsewhere`.
   */
  opened?: string[];
  /**
   * The command's first moments are over and it goes on in the background, or it has ended and left processes running.
   * From then on, changes may be anybody's.
   */
  isInBackground?: true;
  /** The command has ended, but processes that it started still run. */
  hasEnded?: true;
  /**
   * The logs that agents' programs wrote at the last check, which is only made while all of these programs run in the
   * background.
   */
  logs?: string[];
}

/** See `saved-elsewhere.ts`. */
export interface Saving {
  /** The `files` that the owner's programs have saved so far. */
  among(files: string[]): Promise<string[]>;
  end(): void;
}

/** A version of a file, and the path of its copy. */
export interface Saved {
  state: FileState;
  path: string;
}

/** See `saved-meanwhile.ts`. */
export interface Keeping {
  /** The files that are as somebody else has left them. */
  left(): Promise<string[]>;
  end(): Promise<void>;
}

/** A folder in which agents' programs run, or did recently. */
export interface Watched {
  folder: string;
  /** If the folder is gone, shows whether it was deleted, or only renamed or removed with its disk. */
  itself?: FolderIdentity | undefined;
  /** Maps the folder's files to their states at the last comparison. */
  files: Map<string, FileState>;
  /** The relative paths of all folders then, the empty one of the folder itself first. */
  folders: string[];
  /** The ids (`idOfFile`) of the files that were there when the latest program of an agent began. */
  fileIds: ReadonlySet<string>;
  /** When the last comparison began, in milliseconds since 1970. */
  seenAt: number;
  /** When each file was last written, or moved here, in milliseconds since 1970. Programs can't set this time. */
  touchedAt: Map<string, number>;
  journals: Journals;
  /** Files that other accounts' programs may write; see `sharedAmong`. */
  sharedFiles: string[];
  /** Maps the folders at which disks were mounted inside this one to texts that identify the disks. */
  disks: Map<string, string>;
  /** Documents that somebody has open; see `FolderSurvey`. */
  locked: string[];
  /** Folders that are skipped, because a tool can make them again. */
  remade: string[];
  repositories: string[];
  /** Maps the paths of links to their targets. */
  links: Map<string, string>;
  furtherNames: FurtherNames;
  marks: Marks;
  checkouts: Marks;
  /** The ids of the restore points taken before agents' programs ran in this folder, the newest first. */
  points: string[];
  /** The id of the newest restore point, which may be that of another run. */
  newest?: string;
  running: Set<Step>;
  /** Maps files to the versions that the app itself wrote while agents' programs ran. */
  written: Map<string, FileState>;
  /**
   * Files of which no copy is kept yet, although the owner may have changed them: while an agent's program ran, or
   * without a trace in their size and times.
   */
  doubtful: Set<string>;
  /**
   * Maps files to versions that somebody else made while no agent's program ran. Until the next one begins, `files`
   * still has the earlier versions.
   */
  byOthers: Map<string, FileState>;
  /** Maps files to copies that are newer than the restore point: an agent's next program may destroy these files. */
  kept: Map<string, Saved>;
  keptBytes: number;
  /**
   * Maps files to copies of what somebody else has saved while agents' programs run, and which these haven't overwritten
   * yet; see `saved-meanwhile.ts`. Of databases there is no copy, and the path is empty.
   */
  saved: Map<string, Saved>;
  keeping?: Keeping | undefined;
  /**
   * Maps files that programs of the owner or of other accounts had open to the hard links that the app gave them, so
   * that an agent can't delete what these programs write.
   */
  held: Map<string, string>;
  /** The change times that files got from these hard links. They don't tell when a program changed the file. */
  timesOfLinks: Set<number>;
  /**
   * True if the agents' programs ended while the app wasn't running, or while the folder was renamed or its disk
   * unplugged.
   */
  missedEnd?: true;
  forgetting?: NodeJS.Timeout;
  /** The copy of this record on disk, while agents' programs run. */
  note?: Note<Stored>;
  noting?: NodeJS.Timeout | undefined;
}

/** A `Watched` folder as it is stored on disk while agents' programs run. */
export interface Stored extends Pick<Watched, 'folder' | 'itself' | 'remade'> {
  repositories?: string[];
  links?: [string, string][];
  furtherNames?: [string, string][];
  marks?: [string, string][];
  checkouts?: [string, string][];
  points?: string[];
  seenAt?: number;
  journals?: [string, Journal][];
  files: [string, FileState][];
  running: Step[];
  kept: [string, Saved][];
  saved?: [string, Saved][];
  held?: [string, string][];
}

/** Maps the real paths of the watched folders to what is known of them. */
export const watched = new Map<string, Watched>();

/** The ids of the restore points taken for an agent's program, the newest first. */
export const pointsOf = ({ point, again }: Step) => [again, point].flatMap((id) => id || []);

/** Whether two real paths are the same folder, or one contains the other. */
export const doOverlap = (folder: string, other: string) =>
  other === folder || Boolean(pathBelow(folder, other) || pathBelow(other, folder));

/** The folders in which agents' programs run and that are this folder, contain it or lie inside it. */
export const overlapping = (folder: string): Watched[] =>
  [...watched.values()].filter((it) => it.running.size && doOverlap(folder, it.folder));

export function setState(files: Watched['files'], rel: string, state: FileState) {
  if (state) files.set(rel, state);
  else files.delete(rel);
}
