/**
 * Notices which packages a command removes, or replaces by other versions, that all programs of the account share. An
 * agent that installs what it lacks with "pip install --user" or "npm install -g" may so take from the owner's own scripts
 * what they need. No restore point has these packages, but their names and versions tell how to get them back.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { entriesOf } from '../foundation/exact-names.ts';
import { withHome } from '../foundation/home-word.ts';
import { asFields, textOrJson } from '../foundation/outside-values.ts';
import { scriptText } from '../permissions/command-guard.ts';
import { parsed } from '../shared/json-text.ts';

/** The folder in which Python notes what belongs to a package. */
const PYTHONS = /^(.+)-([^-]+)\.(dist|egg)-info$/;
/** The setting of npm that names the folder for such packages. */
const PREFIX = /^\s*prefix\s*=\s*["']?([^"'\n]+)/m;

/** The returned function gives the packages that have gone since, such as "pip: pandas 2.1.0". Undefined if there are none. */
export async function watchPackages() {
  const before = await packages();
  if (!before.length) return undefined;
  return async (): Promise<string[]> => {
    const now = new Set(await packages());
    return before.filter((one) => !now.has(one));
  };
}

async function packages(): Promise<string[]> {
  const home = homedir();
  const libraries = await namesIn(join(home, '.local/lib'));
  const python = libraries.map((name) => join(home, '.local/lib', name, 'site-packages'));
  const prefix = PREFIX.exec(scriptText('.npmrc', home))?.[1];
  const versions = join(home, '.nvm/versions/node');
  const node = [
    ...(prefix ? [withHome(prefix.trim())] : []),
    ...(await namesIn(versions)).map((name) => join(versions, name)),
  ];
  const all = await Promise.all([
    ...python.map(async (folder) =>
      (await namesIn(folder)).flatMap((name) => {
        const [, title, version] = PYTHONS.exec(name) ?? [];
        return title ? `pip: ${title} ${version}` : [];
      }),
    ),
    ...node.map((folder) => nodePackages(join(folder, 'lib/node_modules'))),
  ]);
  return [...new Set(all.flat())];
}

async function nodePackages(folder: string, scope = ''): Promise<string[]> {
  const all = (await namesIn(folder)).map(async (name) => {
    if (name.startsWith('@')) return nodePackages(join(folder, name), `${name}/`);
    const { version } = asFields(parsed(scriptText('package.json', join(folder, name))));
    return version ? [`npm: ${scope}${name} ${textOrJson(version)}`] : [];
  });
  return (await Promise.all(all)).flat();
}

const namesIn = async (folder: string) => (await entriesOf(folder).catch(() => [])).map(({ name }) => name);
