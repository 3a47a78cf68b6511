// In the home folder and in folders with several projects, "Accept edits" covers only documents, since some program
// might run other files. This module recognises documents and folders with several projects.
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { entriesOf } from '../foundation/folder-entries.ts';
import { isInside, realPath } from '../foundation/real-path.ts';

/** Types of documents, pictures, sounds and films. Types that are made for macros, such as ".docm", are missing. */
const DOCUMENTS =
  /\.(txt|md|markdown|rtf|docx|odt|pages|pdf|epub|csv|tsv|xlsx|ods|numbers|pptx|odp|ics|vcf|eml|png|jpe?g|gif|webp|bmp|tiff?|heic|avif|mp3|wav|ogg|opus|m4a|flac|aac|mp4|m4v|mov|webm|mkv|avi|srt|vtt)$/i;

const PROJECT_MARKS =
  /^(\.git|\.hg|\.svn|package\.json|composer\.json|pyproject\.toml|requirements\.txt|setup\.py|cargo\.toml|go\.mod|gemfile|pom\.xml|build\.gradle(\.kts)?|makefile|cmakelists\.txt|.*\.(sln|csproj))$/i;
/** How deep, and in how many folders, projects are searched for. */
const LEVELS = 2;
const MOST_FOLDERS = 200;

export const isDocument = (path: string) => DOCUMENTS.test(realPath(path));

/**
 * Whether `folder` contains the home folder, or contains projects and isn't part of one. `path` is a file in `folder`.
 * False if both are the same: then the owner has opened only this file to agents.
 */
export function holdsMoreThanOneProject(folder: string, path: string): boolean {
  const home = realPath(homedir());
  const [top, file] = [realPath(folder), realPath(path)];
  if (file === top) return false;
  if (isInside(home, top)) return true;
  if (foldersUpTo(home, top).some(isProject)) return false;
  return foldersUpTo(top, dirname(file)).some(isProject) || holdsProjects(top);
}

/** `place` and the folders around it, up to but without `end`. */
function foldersUpTo(end: string, place: string): string[] {
  const isEnd = place === end || place === dirname(place);
  return isEnd ? [] : [place, ...foldersUpTo(end, dirname(place))];
}

/** Whether there is a project in `top`. Also true if `top` has too many folders to search. */
function holdsProjects(top: string): boolean {
  let level = [top];
  let seen = 0;
  for (let depth = 0; depth < LEVELS; depth++) {
    level = level.flatMap((folder) =>
      entriesOf(folder)
        .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
        .map(({ name }) => join(folder, name)),
    );
    seen += level.length;
    if (seen > MOST_FOLDERS || level.some(isProject)) return true;
  }
  return false;
}

const isProject = (folder: string) => entriesOf(folder).some(({ name }) => PROJECT_MARKS.test(name));
