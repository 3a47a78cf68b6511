/** Recognises folders that a tool can make again, by their name and by the files beside them. */

interface ToolsFolder {
  names: RegExp;
  /** One of these files must lie beside the folder. */
  beside: RegExp;
  /** Owners use this name too, so the folder only counts if its repository ignores the folder. */
  ifIgnored?: true;
}

const PROJECT =
  /^(package\.json|composer\.json|Cargo\.toml|go\.mod|pom\.xml|pyproject\.toml|setup\.py|pubspec\.yaml|Gemfile|CMakeLists\.txt|Makefile|build\.gradle(\.kts)?|.+\.(cs|fs|vb|vcx)proj)$/;

const TOOLS_FOLDERS: ToolsFolder[] = [
  { names: /^(node_modules|\.next|\.nuxt|\.svelte-kit|\.parcel-cache|\.turbo)$/, beside: /^package\.json$/ },
  { names: /^target$/, beside: /^(Cargo\.toml|pom\.xml)$/ },
  { names: /^\.gradle$/, beside: /^(build|settings)\.gradle(\.kts)?$/ },
  { names: /^__pycache__$/, beside: /\.py$/ },
  {
    names: /^(\.?venv|\.pytest_cache)$/,
    beside: /^(requirements.*\.txt|pyproject\.toml|Pipfile|setup\.py)$/,
  },
  {
    names: /^(dist|build|out|bin|obj|vendor|coverage|\.cache)$/,
    beside: PROJECT,
    ifIgnored: true,
  },
];

/**
 * Whether a tool can make the folder again. "if ignored": only if the folder's repository ignores it. That alone isn't
 * enough for other folders, since repositories also ignore passwords.
 */
export function madeByTools(name: string, beside: readonly string[]): 'yes' | 'if ignored' | 'no' {
  const row = TOOLS_FOLDERS.find(
    (each) => each.names.test(name) && beside.some((file) => each.beside.test(file)),
  );
  if (!row) return 'no';
  return row.ifIgnored ? 'if ignored' : 'yes';
}

/** Whether a package manager installs into a folder with this name. */
export const holdsPackages = (name: string) => /^(node_modules|\.?venv)$/.test(name);

/** Whether a folder that seems to be a tool's may hold the owner's files all the same, such as invoices in "out". */
export const mayHoldOwnFiles = (name: string) =>
  TOOLS_FOLDERS.some((row) => row.ifIgnored && row.names.test(name));
