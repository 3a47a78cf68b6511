/** Finds the files that this app, its AI programs or a starting shell will run. Changing one changes what runs. */
import { existsSync, readdirSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, extname, isAbsolute, join, resolve } from 'node:path';
import { isFolder } from '../foundation/file-errors.ts';
import { withHome } from '../foundation/home-word.ts';
import { isUnseenPlace } from '../foundation/network-path.ts';
import { isInside, realPath } from '../foundation/real-path.ts';
import { fitsWildcards, holdsWildcard } from '../foundation/wildcards.ts';
import { readLine, wordsOf } from '../permissions/command-line.ts';
import { INTERPRETERS, MULTIPLEXERS, programName, SHELLS, WRAPPERS } from '../permissions/programs.ts';
import { onPath } from './ai-programs/child-programs.ts';
import { startedLines } from './ai-programs/programs.ts';
import { mcpServers } from './mcp/servers.ts';

const SCRIPTS = /\.([cm]?[jt]sx?|py|rb|php|pl|sh|go|cs(proj)?|jar|dll)$/i;
const PROGRAM_MARKS = ['package.json', 'pyproject.toml', 'requirements.txt', 'go.mod', 'Cargo.toml'];
const RUN_OTHERS = [MULTIPLEXERS, SHELLS, INTERPRETERS, WRAPPERS];
/**
 * Matches words after which a program or module is named. Between `uv` and `run`, and between `python` and `-m`, there
 * may be any other words, such as an option's value.
 */
const RUNS_NEXT =
  /(^| )((npx|uvx|bunx|pipx|npm exec|(pnpm|yarn) dlx|bun x)( -\S+)*|uv (.* )?run|py(thon)? (.* )?-\w*m)$/;
/** Variables from whose paths programs load code. */
const LOADING =
  /^(NODE_(PATH|OPTIONS)|PYTHON(PATH|STARTUP)|RUBY(LIB|OPT)|PERL5(LIB|OPT)|CLASSPATH|LD_(PRELOAD|LIBRARY_PATH)|DYLD_\w+|BASH_ENV)$/i;

/** Files that shells read when they start. */
const SHELL_FILES = '.bashrc .bash_profile .bash_login .profile .zshenv .zprofile .zshrc .zlogin'.split(' ');
/** Files that git reads with each command. */
const GIT_FILES = ['.gitconfig', '.config/git/config'];
/** Finds paths in git's settings: of further files with settings, and of the folder with hooks. */
const GIT_INCLUDE = /^[ \t]*(?:\[.*?\][ \t]*)?(?:hooks)?path[ \t]*=[ \t]*"?([^\s"#;][^"#;\r\n]*)/gim;

/** Whether the file belongs to an MCP server, an AI program or this app, or a starting shell or git includes it. */
export async function isStarted(path: string): Promise<boolean> {
  const servers = [...(await mcpServers()).values()];
  const lines = [
    ...servers.map(({ command, args }) => [command, ...args]),
    ...[...startedLines(), process.argv[1] ?? ''].map((line) => [line]),
  ];
  const loaded = servers
    .flatMap(({ env }) => Object.entries(env))
    .flatMap(([name, value]) => (LOADING.test(name) ? value.split(delimiter) : []));
  return (
    lines.some((line) => runs(line.flatMap(wordsIn), path)) ||
    loaded.flatMap(wordsIn).some((word) => isPartOf(path, placeOf(word))) ||
    (await includedAtStart()).some((place) =>
      holdsWildcard(place)
        ? [path, realPath(path)].some((name) => fitsWildcards(place, name, { starStopsAt: '/' }))
        : isInside(path, place),
    )
  );
}

async function includedAtStart(): Promise<string[]> {
  const textOf = (name: string) => readFile(join(homedir(), name), 'utf8').catch(() => '');
  const byShells = (await Promise.all(SHELL_FILES.map(textOf))).flatMap(includedByShell);
  const byGit = GIT_FILES.map(async (name) =>
    [...(await textOf(name)).matchAll(GIT_INCLUDE)].map(([, path = '']) =>
      resolve(homedir(), dirname(name), withHome(path.trim())),
    ),
  );
  return [...byShells, ...(await Promise.all(byGit)).flat()];
}

/** Finds files that a shell's start script includes, such as ". ~/dotfiles/aliases" or "for f in ~/dotfiles/*.sh". */
function includedByShell(script: string): string[] {
  const included = readLine(script).flatMap((command) => {
    const words = command.words.map(({ text }) => text);
    if (words[0] === 'for') return words.filter(holdsWildcard);
    const includes = words.findIndex((word) => /^(source|\.)$/.test(word)) + 1;
    return includes ? words.slice(includes, includes + 1) : [];
  });
  return included.map(withHome).filter(isAbsolute);
}

function runs(words: string[], path: string): boolean {
  const running = words.findIndex(saysWhatRuns);
  let here = homedir();
  // "python -m notes" searches the present folder for the module before it searches its own modules
  const loadsModules = words.some(
    (word, index) => /^-\w*[cm]$/.test(word) && /^py(thon)?$/.test(programName(wordBefore(words, index))),
  );
  if (loadsModules && mayLoad(realPath(here), '.py', path)) return true;
  return words.some((word, index) => {
    // an option such as "--allow-read" names what the program may access, not what it runs
    if (/^--(allow|deny)-/.test(word)) return false;
    const isModule = loadsModules && /^-\w*m$/.test(words[index - 1] ?? '');
    const file = isModule ? `./${word.replace(/\..*/, '')}` : (!index && onPath(word)) || word;
    if (!/[\\/.]/.test(file)) return false;
    const place = placeOf(file, here);
    if (words[index - 1] === 'cd') here = place;
    // a folder isn't run if it comes after the program's name or holds no program: the command only works on it
    const isWorkedOn = isSeenFolder(place) && ((running >= 0 && index > running) || !holdsProgram(place));
    return !isWorkedOn && isPartOf(path, place);
  });
}

function saysWhatRuns(word: string, index: number, words: string[]): boolean {
  if (SCRIPTS.test(word)) return true;
  if (/^-/.test(word) || RUN_OTHERS.some((programs) => programs.has(programName(word)))) return false;
  return index ? RUNS_NEXT.test(words.slice(0, index).map(programName).join(' ')) : !/^(cd$|\w+=)/.test(word);
}

/** The last word before the one at `index` that isn't an option. */
const wordBefore = (words: string[], index: number) =>
  words.slice(0, index).findLast((one) => !one.startsWith('-')) ?? '';

/** Whether the started file may load `path`, because both are in the same project or folder. */
function isPartOf(path: string, started: string): boolean {
  const home = realPath(homedir());
  if (isSeenFolder(started)) return !isInside(home, started) && isInside(path, started);
  if (isInside(path, started)) return true;
  if (!SCRIPTS.test(started) || isUnseenPlace(started) || !existsSync(started)) return false;
  const folder = dirname(started);
  for (let around = folder; around !== home && around !== dirname(around); around = dirname(around))
    if (PROGRAM_MARKS.some((name) => existsSync(join(around, name)))) return isInside(path, around);
  return mayLoad(folder, extname(started), path);
}

/** Whether a script in this folder may load `path`. In the home folder only files right beside the script count. */
function mayLoad(folder: string, ending: string, path: string): boolean {
  const isKin = extname(path) === ending || (ending === '.py' && /\.(pyc|pyd|so)$/.test(path));
  if (!isKin || folder !== realPath(homedir())) return isKin && isInside(path, folder);
  // Python's "import" can't load a file with such a name
  if (ending === '.py' && !/^[a-z_]\w*\./i.test(basename(path))) return false;
  const around = dirname(realPath(path));
  return around === folder || (/^(__init__|index)\./.test(basename(path)) && dirname(around) === folder);
}

/** Splits an argument into words if it is a command line, as in "sh -c 'node a.js'". Any other stays as it is. */
function wordsIn(text: string): string[] {
  if (!/\s/.test(text) || isUnseenPlace(text) || existsSync(named(text))) return [text];
  const words = readLine(text).flatMap(wordsOf);
  return words.flatMap((word) => [...(/\s/.test(word.text) ? wordsIn(word.text) : []), word.text]);
}

/** The path that a word names; in "--directory=/a" that is "/a". */
const named = (word: string, here = homedir()) => resolve(here, withHome(word.replace(/^-[^=]*=/, '')));
const placeOf = (word: string, here?: string) => realPath(named(word, here));

const isSeenFolder = (place: string) => !isUnseenPlace(place) && isFolder(place);

function holdsProgram(folder: string): boolean {
  try {
    return readdirSync(folder).some((name) => PROGRAM_MARKS.includes(name) || SCRIPTS.test(name));
  } catch {
    return true; // the folder can't be read, so assume that it holds a program
  }
}
