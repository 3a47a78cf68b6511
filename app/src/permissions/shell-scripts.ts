// Reads the command lines that a command runs from files: shell scripts, a Makefile's recipes, scripts of npm and git's
// hooks.
import { readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parsed } from '../shared/json-text.ts';
import { foldersOf, MOST_CHARACTERS, scriptText, scriptTexts } from './command-guard.ts';
import { commandsIn } from './command-line.ts';
import { programName, WRAPPERS } from './programs.ts';
import { checkoutAround, commitsAround, sharedFrom } from './repositories-around.ts';

/** An import in a Python script. */
const IMPORT = /^\s*(import|from) /m;
const RUN_TASKS = /^(g?make|npm|pnpm|yarn|bun|git)$/;
/** Which hooks git runs, by the names that they contain: "git commit" runs "pre-commit" and "commit-msg", for example. */
const RUNS_HOOKS: Record<string, string> = {
  commit: 'commit',
  merge: 'merge',
  pull: 'merge',
  checkout: 'checkout',
  switch: 'checkout',
  push: 'push',
};
/** Options with which these programs work in another folder: "make -C site deploy". */
const IN_FOLDER = /^(-C|--(prefix|directory|dir|cwd))$/;
const MAKEFILES = ['GNUmakefile', 'makefile', 'Makefile'];
const MOST_TASKS = 20;

/**
 * The texts of the shell scripts that a command line runs, also by "make deploy" or "npm run deploy". Scripts in other
 * languages aren't made of command lines.
 */
export function shellScripts(command: string, cwd: string, known = new Set<string>()): string[] {
  const scripts = scriptTexts(command, cwd).filter((text) =>
    text.startsWith('#!') ? /^#!.*sh\b/.test(text) : !IMPORT.test(text),
  );
  for (const task of tasksIn(command, cwd)) {
    if (known.has(task) || known.size >= MOST_TASKS) continue;
    known.add(task);
    scripts.push(task, ...shellScripts(task, cwd, known));
  }
  return scripts;
}

/**
 * Whether a command line, or a script that it runs in the folder `cwd`, calls one of these programs. "rclone bisync"
 * stands for a program with a subcommand.
 */
export function callsOneOf(programs: readonly string[], command = '', cwd = ''): boolean {
  const texts = command ? [command, ...shellScripts(command, cwd)] : [];
  return texts.flatMap(commandsIn).some(({ words }) => {
    const names = words.flatMap(({ text }) => (/^(-|\w+=)/.test(text) ? [] : programName(text)));
    // after "timeout 60" and the like, any word may be the program
    const called = WRAPPERS.has(names[0] ?? '') ? names : names.slice(0, 1);
    return programs.some((each) => {
      const [program = '', subcommand = program] = each.split(' ');
      return called.includes(program) && names.includes(subcommand);
    });
  });
}

/** The commands of each task that a command line runs. They begin by entering the task's folder. */
function tasksIn(command: string, cwd: string): string[] {
  return commandsIn(command.slice(0, MOST_CHARACTERS)).flatMap(({ words }) => {
    const texts = words.map(({ text }) => text);
    const at = texts.findIndex((text) => !WRAPPERS.has(programName(text)) && !/^(-|\w+=)/.test(text));
    const program = programName(texts[at] ?? '');
    if (!RUN_TASKS.test(program)) return [];
    const option = texts.findIndex((text) => IN_FOLDER.test(text));
    const inside = option < 0 ? '' : (texts[option + 1] ?? '');
    const given = texts.filter((text, index) => index > at && index !== option + 1 && !text.startsWith('-'));
    return [...foldersOf(command, cwd)].flatMap((from) => {
      const folder = resolve(from, inside);
      const linesOf = program === 'git' ? hooksOf : program.endsWith('make') ? recipesOf : npmScripts;
      const lines = linesOf(given, folder);
      return lines.length ? [`cd '${folder.replaceAll("'", `'\\''`)}'`, ...lines].join('\n') : [];
    });
  });
}

function npmScripts(given: string[], folder: string): string[] {
  const [name = ''] = given.filter((word) => !/^run(-script)?$/.test(word));
  const { scripts } = Object(parsed(scriptText('package.json', folder)));
  return [`pre${name}`, name, `post${name}`].flatMap((each) => {
    const line: unknown = Object(scripts)[each];
    return typeof line === 'string' ? line : [];
  });
}

/**
 * The hooks that a git command runs, with "git push" also those of repositories on this computer. Tools such as husky
 * keep them in a folder beside the repository.
 */
function hooksOf(given: string[], folder: string): string[] {
  const named = given.map((word) => RUNS_HOOKS[word]).find(Boolean);
  const { tree } = named ? checkoutAround(folder) : { tree: '' };
  if (!named || !tree) return [];
  const own = [join(commitsAround(tree), 'hooks'), join(tree, '.husky')];
  const received = named === 'push' ? sharedFrom(tree).map((shared) => join(shared, 'hooks')) : [];
  return [
    ...own.flatMap((place) => scriptsIn(place, (name) => name.includes(named))),
    ...received.flatMap((place) => scriptsIn(place, (name) => /receive|update/.test(name))),
  ];
}

const scriptsIn = (folder: string, isWanted: (name: string) => boolean) =>
  namesIn(folder)
    .filter((name) => isWanted(name) && !name.endsWith('.sample'))
    .map((name) => scriptText(name, folder))
    .filter((text) => !text.startsWith('#!') || /^#!.*sh\b/.test(text));

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** The recipes of the given targets, or else of the first one, and of all targets that these need. */
function recipesOf(given: string[], folder: string): string[] {
  const text = MAKEFILES.map((name) => scriptText(name, folder)).find(Boolean) ?? '';
  const values = new Map<string, string>();
  const rules = new Map<string, { needs: string[]; recipe: string[] }>();
  let recipe: string[] = [];
  const setValue = (line: string) => {
    const [, name, value = ''] = /^(\w+)\s*[:?+]*=\s*(.*)/.exec(line) ?? [];
    if (name) values.set(name, value);
    return Boolean(name);
  };
  for (const line of text.replace(/\\\r?\n/g, ' ').split(/\r?\n/)) {
    const [, targets, needs = ''] = /^([^\s#:=][^:=]*):([^#]*)/.exec(line) ?? [];
    if (line.startsWith('\t')) recipe.push(line.replace(/^\s*[@+-]*/, ''));
    else if (!setValue(line) && targets) {
      recipe = [];
      for (const name of wordsOf(targets)) rules.set(name, { needs: wordsOf(needs), recipe });
    }
  }
  const [first = ''] = [...rules.keys()].filter((name) => !name.startsWith('.'));
  const asked = given.filter((word) => !setValue(word));
  const wanted = new Set(asked.length ? asked : [first]);
  for (const name of wanted) for (const other of rules.get(name)?.needs ?? []) wanted.add(other);
  const filled = (line: string) =>
    line.replace(/\$[({](\w+)[)}]/g, (found, name: string) => values.get(name) ?? found);
  return [...wanted].flatMap((name) => rules.get(name)?.recipe ?? []).map((line) => filled(filled(line)));
}

const wordsOf = (text: string) => text.split(/\s+/).filter(Boolean);
