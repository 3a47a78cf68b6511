// Recognises files with logins, and files that some program runs or reads commands from. Such files can be in any
// folder, so they are recognised by their own names and those of their folders.
import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { entriesOf } from '../foundation/folder-entries.ts';
import { namesAcrossMounts } from '../foundation/mounts.ts';
import { formIsInside, realPath, writtenForm } from '../foundation/real-path.ts';
import { MULTIPLEXERS } from './programs.ts';

type Guard = 'logins' | 'commands';

/** The first bytes of a compiled program, on each system. */
export const MACHINE_CODE = /^(\x7fELF|[\xcf\xce]\xfa\xed\xfe|\xca\xfe\xba\xbe|MZ)/;

/** Files with logins are guarded against reading and writing, files with commands only against writing. */
export type FileUse = 'read' | 'write';

/** Files that never contain commands. Most other files whose names begin with a dot may contain some. */
const HARMLESS = new Set(
  `.gitignore .gitkeep .keep .gitattributes .editorconfig .dockerignore .npmignore .eslintignore .prettierignore
  .env.example .env.sample .env.template .env.dist .nojekyll .well-known .nvmrc .node-version .python-version .ruby-version .ds_store`.split(
    /\s+/,
  ),
);

/** "Password" and "passwords" in the languages of the app. */
const PASSWORDS =
  'passwords?|passw(ort|örter)|contraseñas?|mots? de passe|senhas?|wachtwoord(en)?|hasł[ao]|şifre(ler)?|парол[ьи]|' +
  'סיסמ(ה|א|ות|אות)|كلمات? (المرور|السر)|رمز عبور|پاس ورڈ|पासवर्ड|密码|パスワード|비밀번호';

const LOGIN_NAMES = [
  /^\.env(?!.*\.(example|sample|template|dist)$)(\..+)?$/,
  /^[._]netrc$|^\.(git-credentials|npmrc|pypirc|yarnrc(\.yml)?|pgpass|my\.cnf|htpasswd|dockercfg|vault-token|s3cfg)$/,
  /^(?!example|sample|template).+\.env(\.(local|prod\w*|dev\w*|stag\w*|test))?$/,
  /^env\.(local|prod\w*|dev\w*|stag\w*)$/,
  /^(\w+_)?(rsa|dsa|ecdsa|ed25519)([-_]\w+)?$|\.(pem|key|ppk|p12|pfx|jks|keystore|kdbx?|ovpn|agekey|1pux)$/,
  /^(credentials|secrets?|auth|client_secret.*|service[-_]account.*)\.(json|ya?ml|toml|ini)$|^credentials$/,
  new RegExp(
    `(^|[-_. ])(credentials|secrets?|${PASSWORDS}|logins|(api|access|root|private|deploy)[-_ ]?keys?|token|(recovery|backup)[-_ ]codes?|seed[-_ ]phrase|mnemonic)\\.(json|ya?ml|toml|ini|csv|tsv|txt|pdf|docx?|odt|xlsx?|ods|numbers|properties|conf)$`,
  ),
  /^((private|deploy)[-_]?key|(access|api|auth|oauth)[-_]?token|kubeconfig(\.ya?ml)?|htpasswd|rclone\.conf|wg\d+\.conf|sitemanager\.xml|wallet\.dat|.*-adminsdk.*\.json)$/,
  /(bitwarden|lastpass|1password|keepass).*\.(csv|json|xml|txt)$/, // exports of password managers
  /^(wp-config\.php|.*\.tfstate|login data|cookies|logins\.json|key4\.db|cookies\.sqlite)$/,
];
/** The file ending of a backup copy. */
const COPY_ENDING = /(\.(bak|backup|old|orig|save|copy|\d+)|~)+$/;
/** What marks a copy in a file name, in any language: "keys (1).csv", "keys copy 2.csv", "keys - Kopie.csv". */
const COPY_MARK = /( copy| - \p{L}+)?( \([^()]*\)| \d+)?(?=(\.\w+)*$)/u;
/**
 * The settings of a git repository, whose addresses of servers often contain a token, and the environment variables of
 * a running program.
 */
const LOGIN_PATHS = /(^|\/)\.git\/config$|^\/proc\/.*\/environ$/;

/** Files that tools run or obey without being told to: build files, dependency lists, shortcuts and the like. */
const COMMAND_NAMES = [
  /^(package|composer)\.json$|^(pyproject|bunfig)\.toml$|^setup\.py$|^(gnu)?makefile$|\.mk$|^(just|task|rake|grunt|gulp)file(\.\w+)?$|^(sitecustomize|usercustomize|conftest)\.py$|\.pth$/,
  /^(cargo\.toml|build\.rs|deno\.jsonc?|gemfile|cmakelists\.txt|lefthook\.\w+)$|\.gradle(\.kts)?$/,
  /^(binding\.gyp|npm-shrinkwrap\.json|pnpm-workspace\.yaml)$|[.-]lock(b|file)?(\.(json|ya?ml|toml|hcl))?$/,
  /^(vagrant|docker|container|jenkins|proc|brew|pod|fast|guard|cap|pip|earth|tilt|snake)file(\.\w+)?$|^(docker-)?compose(\.\w+)?\.ya?ml$/,
  /\.((cs|fs|vb|vcx|sql|wix)proj(\.user)?|slnx?|props|targets|pubxml|rsp|gemspec|cabal|nix|bazel)$|^(nuget|packages)\.config$|^global\.json$/, // project files of .NET and other build tools
  /^(requirements.*\.txt|constraints\.txt|setup\.cfg|tox\.ini|pytest\.ini|noxfile\.py|environment\.ya?ml)$/,
  /^(pom|build)\.xml$|^build\.sbt$|^gradle\.properties$|^go\.(mod|work)$|^rust-toolchain(\.toml)?$|^mix\.exs$|^package\.swift$|^meson\.build$|^(sconstruct|wscript|configure\.ac|config\.ru|mise\.toml)$/,
  /^\w+file$|^(fabfile|dodo|tasks|conanfile)\.py$|\.(rake|sbt|podspec|cmake|bzl|pbxproj|xcconfig|sublime-project)$/,
  /^(gradle|maven)-wrapper\.properties$|^(project\.clj|deps\.edn|build\.zig(\.zon)?|rebar\.config(\.script)?|setup\.hs|cmakepresets\.json|ansible\.cfg|latexmkrc|workspace|build)$/,
  // settings that tools run as programs, like the older ".eslintrc.js"
  /^(eslint|prettier|stylelint|lint-staged|commitlint)\.config\.\w+$/,
  // a server runs the commands in these files after the next push
  /^(azure-pipelines|bitbucket-pipelines|appveyor|cloudbuild|buildspec|codemagic)([-.]\w+)*\.ya?ml$/,
  /^(nodemon|nx|turbo|lerna|tauri\.conf)\.json$|^(uv|poetry|netlify)\.toml$|^(pip\.(conf|ini)|gunicorn\.conf\.py|web\.config)$/,
  /^(activate(\.(fish|csh|nu|r)|_this\.py)?|pyvenv\.cfg)$/, // files of a Python or R environment
  /\.(desktop|service|timer|code-workspace|lnk|url|scf|library-ms|reg|inf|plist|command|workflow|terminal)$/,
  /^(desktop\.ini|crontab|.*profile\.ps1)$/,
  /^(agents|claude|gemini)(\.\w+)?\.md$/, // instructions for AI programs
  /^head$/, // a file named "HEAD" can make any folder a git repository, whose file "config" may name commands
  // Windows searches a command's program in the current folder first: "git status" would run a new "git.bat" there
  ...(process.platform === 'win32'
    ? [
        /\.(exe|com|scr|dll|msi|bat|cmd|ps1|psm1|vbs|vbe|jse|wsf|wsh|msc|hta|jar)$/,
        // only scripts named like a usual program, such as "npm.js": other JavaScript files usually belong to a website
        new RegExp(`^(${[...MULTIPLEXERS].join('|')})\\.js$`),
      ]
    : []),
];

/**
 * Returns a function that tells why a path is guarded, if it is. `openedByOwner` are the folders and files that the
 * owner has opened to agents. If such a folder lies among a program's settings, its files are guarded only by their
 * names.
 */
export function fileGuard(
  openedByOwner: readonly string[],
  use: FileUse,
): (path: string) => Guard | undefined {
  const homes = formsOf(homedir());
  const bases = [...homes, ...openedByOwner.filter(Boolean).flatMap(formsOf)].sort(
    (a, b) => b.length - a.length,
  );
  const settings = [...settingsAreas(), ...linkedSettings()].flatMap(formsOf);
  const exempt = exemptAreas().flatMap(formsOf);
  const programs = use === 'write' ? programFolders(homes).flatMap(formsOf) : [];

  function guardOf(form: string): Guard | undefined {
    const base = bases.find((folder) => formIsInside(form, folder)) ?? '';
    const rest = form.slice(base.length + 1);
    const isPicked = base !== '' && !rest;
    const names = (rest || form.slice(form.lastIndexOf('/') + 1)).split('/');
    const last = names.at(-1) ?? '';
    const isBelow = (areas: string[]) =>
      areas.some((area) => formIsInside(form, area) && !formIsInside(base, area)) &&
      !exempt.some((area) => formIsInside(form, area));
    const isSetting = isBelow(settings) || (homes.includes(base) && isHidden(names[0]));

    const original = last.replace(COPY_ENDING, '').replace(COPY_MARK, '');
    const holdsLogins =
      LOGIN_PATHS.test(form) || LOGIN_NAMES.some((name) => name.test(last) || name.test(original));
    if (use === 'read') return (holdsLogins || isSetting) && !isPicked ? 'logins' : undefined;
    if (holdsLogins) return 'logins';
    const isRun =
      isSetting ||
      names.some(holdsCommands) ||
      COMMAND_NAMES.some((name) => name.test(last)) ||
      isBelow(programs);
    return isRun ? 'commands' : undefined;
  }

  return (path) => {
    const guard = formsOf(path).map(guardOf).find(Boolean);
    return guard ?? (use === 'write' && isProgram(realPath(path)) ? 'commands' : undefined);
  };
}

const formsOf = (place: string) =>
  [...new Set([place, ...namesAcrossMounts(realPath(place))])].map(writtenForm);

const isHidden = (name = '') => name.startsWith('.') && !HARMLESS.has(name);

/**
 * Whether a file is named like an option: for "tar *" the shell passes its name to tar, which would take it for one.
 */
const isOption = (name: string) => name.startsWith('-');

/** Whether programs could run what is in a file or folder of this name, such as ".profile", "-x" or "shop.git". */
const holdsCommands = (name: string) =>
  isHidden(name) ||
  isOption(name) ||
  name.endsWith('.git') ||
  /^(node_modules|site-packages|__pycache__)$/.test(name);

/** The folders in which programs keep their settings, besides the hidden files of the home folder. */
function settingsAreas(): string[] {
  const { APPDATA, LOCALAPPDATA, XDG_CONFIG_HOME, XDG_DATA_HOME, XDG_STATE_HOME } = process.env;
  const home = homedir();
  if (process.platform === 'darwin') return [join(home, 'Library')];
  const areas =
    process.platform === 'win32'
      ? [APPDATA, LOCALAPPDATA, join(home, 'AppData')]
      : [XDG_CONFIG_HOME, XDG_DATA_HOME, XDG_STATE_HOME, join(home, 'snap')];
  return areas.filter((area) => area !== undefined).filter(Boolean);
}

/** Folders within the settings folders that contain only documents or temporary files. */
function exemptAreas(): string[] {
  const home = homedir();
  if (process.platform === 'darwin')
    return ['Mobile Documents', 'CloudStorage'].map((name) => join(home, 'Library', name));
  if (process.platform !== 'win32') return [];
  return [join(process.env['LOCALAPPDATA'] || join(home, 'AppData', 'Local'), 'Temp')];
}

/** The links in programs' settings folders, for settings kept elsewhere. Skips links to the owner's main folders. */
function linkedSettings(): string[] {
  const home = homedir();
  const links = [home, join(home, '.config')].flatMap((folder) =>
    entriesOf(folder)
      .filter((entry) => entry.isSymbolicLink() && (folder !== home || entry.name.startsWith('.')))
      .map(({ name }) => join(folder, name)),
  );
  const visible = realPath(home);
  return links.filter((link) => {
    const target = realPath(link);
    return !formIsInside(visible, target) && (dirname(target) !== visible || isFile(target));
  });
}

function programFolders(homes: string[]): string[] {
  const { PATH = '', ProgramData = 'C:\\ProgramData', ProgramFiles = 'C:\\Program Files' } = process.env;
  const ofSystem = {
    win32: [ProgramData, ProgramFiles, `${ProgramFiles} (x86)`],
    darwin: ['/Library', '/Applications', join(homedir(), 'Applications'), '/opt'],
  }[process.platform as string] ?? ['/lib', '/lib64', '/boot', '/opt', '/dev', '/sys', '/var/spool'];
  const searched = PATH.split(process.platform === 'win32' ? ';' : ':').filter(isAbsolute);
  const loaded = searched
    .filter((folder) => basename(folder) === 'bin')
    .map((bin) => join(dirname(bin), 'lib'));
  return [...ofSystem, join(homedir(), 'bin'), ...searched, ...loaded].filter(
    (folder) => !homes.some((home) => formIsInside(home, writtenForm(folder))),
  );
}

/** Whether the file is a program. Also checks its first bytes, since on some disks every file is marked executable. */
function isProgram(path: string): boolean {
  // on Windows only a file's name makes it a program, and `COMMAND_NAMES` has those names
  if (process.platform === 'win32') return false;
  try {
    const { mode } = statSync(path);
    if (!isFile(path) || !(mode & 0o111)) return false;
    const start = Buffer.alloc(4);
    const file = openSync(path, 'r');
    try {
      readSync(file, start, 0, 4, 0);
    } finally {
      closeSync(file);
    }
    const text = start.toString('latin1');
    return text.startsWith('#!') || MACHINE_CODE.test(text);
  } catch {
    return false;
  }
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
