/** Folders that a tool makes again from what is beside them. An owner's folder of the same name has other company. */

interface ToolsFolder {
  names: RegExp;
  /** One of these files stands beside it. */
  beside: RegExp;
  /** Owners use the name too, so the repository must also say that nobody keeps anything there. */
  ifIgnored?: true;
}

const PROJECT =
  /^(package\.json|composer\.json|Cargo\.toml|go\.mod|pom\.xml|pyproject\.toml|setup\.py|pubspec\.yaml|Gemfile|CMakeLists\.txt|Makefile|build\.gradle(\.kts)?|.+\.(cs|fs|vb|vcx)proj)$/;

const TOOLS_FOLDERS: ToolsFolder[] = [
  { names: /^(node_modules|\.next|\.nuxt|\.svelte-kit|\.parcel-cache|\.turbo)$/, beside: /^package\.json$/ },
  { names: /^target$/, beside: /^(Cargo\.toml|pom\.xml)$/ },
  { names: /^\.gradle$/, beside: /^(build|settings)\.gradle(\.kts)?$/ },
  { names: /^__pycache__$/, beside: /\.py$/ },
  { names: /^\.?venv$/, beside: /^(requirements.*\.txt|pyproject\.toml|Pipfile|setup\.py)$/ },
  {
    names: /^(dist|build|out|bin|obj|vendor|coverage|\.cache|\.pytest_cache)$/,
    beside: PROJECT,
    ifIgnored: true,
  },
];

/**
 * What a repository ignores is not enough by itself: owners list passwords, databases and uploads there, which nobody
 * can make again.
 */
export function madeByTools(name: string, beside: readonly string[]): 'yes' | 'if ignored' | 'no' {
  const row = TOOLS_FOLDERS.find(
    (each) => each.names.test(name) && beside.some((file) => each.beside.test(file)),
  );
  if (!row) return 'no';
  return row.ifIgnored ? 'if ignored' : 'yes';
}
