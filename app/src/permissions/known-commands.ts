// Lists commands and options that are known to be harmless. Any other might start a program or write a file.
import type { Word } from './command-line.ts';
import { programName } from './programs.ts';

const onWindows = process.platform === 'win32';

/** Commands that only read, whatever their options are. */
const ONLY_READ = new Set(
  `ls cat tac head tail wc grep egrep fgrep echo pwd cut nl tr seq cmp comm paste fold od stat du df basename dirname
  realpath readlink md5sum sha1sum sha256sum sha512sum cksum whoami id uname nproc uptime ps which jq
  ${onWindows ? 'dir type findstr where' : ''}`
    .trim()
    .split(/\s+/),
);

/** Arguments by which commands in `ONLY_READ` may show environment variables. "jq -f" reads its filter from a file. */
const SHOWS_VARIABLES = new Map([
  ['ps', /^\w*e\w*$|environ|^-\w*E/],
  ['jq', /\$ENV|(^|[^.\w])env\b|^-\w*f|^--from-file/],
]);

interface KnownOptions {
  /** The known one-letter options. After a letter, a colon means a value; "#" allows "-3", "+7" and "-10M". */
  letters: string;
  words: Set<string>;
}

/** Reads a table with one row for each group of commands: commands | one-letter options | long options. */
function table(lines: string): Map<string, KnownOptions> {
  const rows = lines.trim().split(/\n(?! {4})/);
  return new Map(
    rows.flatMap((row) => {
      const [commands = '', letters = '', words = ''] = row.split('|').map((cell) => cell.trim());
      const known = { letters, words: new Set(words.split(/\s+/).filter(Boolean)) };
      return commands.split(/,\s*/).map((command): [string, KnownOptions] => [command, known]);
    }),
  );
}

/** Commands that only read, as long as they have no other options than these. */
const READ_WITH = table(`
rg | inlLwcvFsSoupaxHNUPqh0.#A:B:C:m:e:f:g:t:T:M:j:r:d:E: | --files --type --type-not --type-list --glob --iglob --hidden
    --no-ignore --no-ignore-vcs --ignore-case --smart-case --case-sensitive --line-number --no-line-number --count
    --count-matches --files-with-matches --files-without-match --json --multiline --fixed-strings --word-regexp --max-count
    --max-depth --sort --sortr --color --heading --no-heading --context --after-context --before-context --stats --pcre2
    --no-messages --only-matching --invert-match --vimgrep --trim --with-filename --no-filename --follow --max-columns --replace
sort | nrufbdghiVscMRzk:t:S: | --reverse --numeric-sort --unique --key --field-separator --ignore-case --human-numeric-sort
    --version-sort --general-numeric-sort --stable --check
diff | ruNqsbBwiEaydptTU:C:W:x:I:L: | --recursive --unified --brief --new-file --ignore-all-space --ignore-space-change
    --ignore-blank-lines --side-by-side --width --exclude --color --suppress-common-lines --strip-trailing-cr --label
file | biLhkrsNEm: | --brief --mime --mime-type --mime-encoding --dereference
tree | adfisphugDFrtLvcNCnJX# | -L -I -P --dirsfirst --noreport --du --prune --gitignore --filelimit
find | HLP# | -name -iname -path -ipath -wholename -regex -iregex -type -maxdepth -mindepth -not -a -o -and -or -size -empty
    -mtime -mmin -atime -ctime -newer -newermt -perm -user -group -print -print0 -printf -ls -prune -mount -xdev -follow -daystart
git status | sbvu:z | --short --branch --porcelain --long --untracked-files --ignored --show-stash --verbose --ahead-behind
git log, git show, git diff, git shortlog, git rev-list | pPusbawWzrtRmcgEeiF#S:G:L:M:C:B:U:n: | --oneline --stat
    --shortstat --numstat --dirstat --compact-summary --summary --name-only --name-status --graph --all --branches --tags
    --remotes --decorate --no-decorate --pretty --format --date --since --until --after --before --author --committer --grep
    --all-match --invert-grep --follow --first-parent --merges --no-merges --max-count --skip --reverse --abbrev --abbrev-commit
    --color --no-color --patch --no-patch --unified --word-diff --color-words --cached --staged --merge-base --diff-filter
    --ignore-all-space --ignore-space-change --ignore-space-at-eol --ignore-blank-lines --find-renames --no-renames --minimal
    --patience --histogram --raw --exit-code --quiet --check --relative --text --binary --function-context --no-ext-diff
    --no-textconv --no-index --topo-order --date-order --left-right --count --email --summary --numbered
git blame | wMCselntfbL: | --since --date --porcelain --line-porcelain --show-email --show-name --show-number
git grep | inlLwcvEFPGhHpWqaoIz#A:B:C:m:e:f: | --line-number --ignore-case --name-only --files-with-matches --count
    --word-regexp --cached --untracked --heading --break --and --or --not --color --no-color --context --all-match --recursive
git ls-files, git ls-tree, git describe, git merge-base, git show-ref, git for-each-ref | cdmosuktrlzx:X: | --cached
    --deleted --modified --others --ignored --stage --exclude-standard --name-only --full-name --full-tree --tags --always
    --dirty --long --abbrev --match --is-ancestor --all --heads --format --sort --count --merged --no-merged --contains
git rev-parse | q | --abbrev-ref --short --verify --show-toplevel --show-prefix --git-dir --is-inside-work-tree --symbolic-full-name
`);

/**
 * Commands that write, or that run what the project's files say. An approval card never offers a rule such as
 * "npm test*" for them, but the owner's rules may contain one. The options listed here change neither what these
 * commands run nor where they write.
 */
const ACT_WITH = table(`
npm test, npm run, npm start, npm ci, npm install, npm i | sDEw: | --silent --if-present --workspace --workspaces --save-dev
    --save-exact --no-audit --no-fund --ignore-scripts --omit
yarn test, yarn run, yarn build, yarn install, pnpm test, pnpm run, pnpm install | s | --silent --frozen-lockfile
pytest, python -m pytest, python3 -m pytest | qvxsk:m: | --tb --lf --ff --maxfail --collect-only --durations
make | kBniswj: | --jobs --keep-going --silent --dry-run --always-make
cargo build, cargo test, cargo check, cargo run, cargo clippy, cargo fmt | qvrp:j: | --release --workspace --all --lib --bins
    --tests --all-targets --all-features --no-default-features --features --package --check --quiet --verbose --locked --offline
    --nocapture --test-threads
go build, go test, go vet, go run | | -v -run -count -race -short -cover -timeout -bench -x
dotnet build, dotnet test, dotnet run | c:v: | --configuration --no-build --no-restore --verbosity --filter
git add | AunvfN | --all --update --verbose --dry-run --force --intent-to-add
git commit | avqsm:F: | --message --all --amend --no-edit --quiet --signoff --allow-empty --no-verify --author --date
git push | uqvn | --set-upstream --tags --follow-tags --quiet --verbose --dry-run
git pull, git fetch | qvpa | --ff-only --no-rebase --rebase --all --prune --tags --quiet --depth
git checkout, git switch, git restore, git branch, git merge, git stash, git tag | abBcCdlqvrWnm: | --all --create --track
    --staged --worktree --source --show-current --list --delete --no-ff --ff-only --abort --continue --message --include-untracked
`);

/** What is known about a command, such as "ls" or "git log". `size` is the number of words in its name. */
interface KnownCommand {
  size: number;
  /** Whether the command only reads, provided that all its options are known. */
  isHarmless: boolean;
  /** Whether settings in the folder where the command runs can make it start programs. */
  readsSettings: boolean;
  /** Whether this argument of the command is harmless. */
  isKnown(word: Word): boolean;
}

/** Arguments that work like options: "make CC=x", "gcc @options", "dotnet build /l:logger.dll". */
const LIKE_OPTION = /^(@|\/\w+:|[\w/.:+-]*=)/;

const UNKNOWN: KnownCommand = {
  size: 0,
  isHarmless: false,
  readsSettings: true,
  isKnown: (word) => !mayBeOption(word) && !LIKE_OPTION.test(word.text),
};

/**
 * Programs that can run commands in a plain argument, as "awk" does, each with a test for harmless arguments. `at` is
 * the argument's position. Only used for allow rules such as "sed*", which approval cards don't offer.
 */
const PLAIN_WORDS = new Map<string, (text: string, at: number) => boolean>([
  ...['awk', 'gawk', 'mawk', 'nawk'].map((name) => [name, (text: string) => !/system|@/.test(text)] as const),
  ['sqlite', (text) => !/^\s*\.|edit|load_extension|writefile/i.test(text)],
  ['sed', (text, at) => at > 1 || /^([\d,$]*[dpq]|s\/[^/\\]*\/[^/\\]*\/[gpi\d]*)$/i.test(text)],
  ['tar', (text, at) => at > 1 || /^[crtuxvfzjk]+$/.test(text)],
]);

/** What is known about the command in `words`. A program with a path is known only in `/bin` and `/usr/bin`. */
export function knownCommand(words: Word[]): KnownCommand {
  const [program = '', ...rest] = words.map(({ text }) => text);
  const name = program.replace(/^(\/usr)?\/bin\//, '').replace(onWindows ? /\.exe$/i : /(?!)/, '');
  if (ONLY_READ.has(name)) {
    const shown = SHOWS_VARIABLES.get(name);
    const isKnown = (word: Word) => !shown || !(shown.test(word.text) || holdsVariable(word));
    return { size: 1, isHarmless: true, readsSettings: false, isKnown };
  }

  const pager = Number(name === 'git' && rest[0] === '--no-pager');
  for (const size of [1, 2, 3]) {
    const called = [name, ...rest.slice(pager, pager + size - 1)].join(' ');
    const options = READ_WITH.get(called) ?? ACT_WITH.get(called);
    if (!options) continue;
    const isHarmless = READ_WITH.has(called);
    return {
      size: size + pager,
      isHarmless,
      readsSettings: name === 'git' || !isHarmless,
      isKnown: (word) =>
        (isHarmless ? !mayBeOption(word) : UNKNOWN.isKnown(word)) ||
        (!maySplit(word) && isListed(word.text, options)),
    };
  }
  const isPlain = PLAIN_WORDS.get(programName(program));
  if (!isPlain) return UNKNOWN;
  return { ...UNKNOWN, isKnown: (word) => UNKNOWN.isKnown(word) && isPlain(word.text, words.indexOf(word)) };
}

/** Whether a word is an option or may become one: the shell may replace "*" by such a file name. */
function mayBeOption(word: Word): boolean {
  return (
    /^([-+][^-]|--.)/.test(word.text) ||
    (onWindows && word.text.startsWith('/')) ||
    /^(''|"")*([*?[{]|"[$`])/.test(word.written) ||
    maySplit(word)
  );
}

/** Whether the shell may split the word, such as "a$PS4-delete": that variable's value has a blank. */
const maySplit = ({ written }: Word) => /^([^\\'"]|\\[^]|'[^']*'|"(\\[^]|[^\\"])*")*?\$(?!$)/.test(written);

/** Whether the shell may insert a variable's value into the word. */
const holdsVariable = ({ written }: Word) => written.includes('$') && !/^'[^']*'$/.test(written);

function isListed(text: string, { letters, words }: KnownOptions): boolean {
  if (words.has(text.replace(/=[^]*$/, ''))) return true;
  if (/^[-+]\d+[cwbkMG]?$/.test(text)) return letters.includes('#');
  if (!/^-[^-]/.test(text)) return false;
  for (const letter of text.slice(1)) {
    const at = /[\w.]/.test(letter) ? letters.indexOf(letter) : -1;
    if (at < 0) return false;
    if (letters[at + 1] === ':') return true;
  }
  return true;
}
