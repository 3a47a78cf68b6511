/**
 * Finds what the owner has to install or build anew after the changes of a private copy were brought: folders that tools
 * can make again aren't brought, so a shop, for example, would lack a package that only the copy has.
 */
import { basename, join, sep } from 'node:path';
import { entriesOf } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { mapFewAtOnce } from '../shared/few-at-once.ts';
import { fingerprint } from './copy-comparison.ts';
import { survey } from './folder-survey.ts';
import { holdsPackages, mayHoldOwnFiles } from './made-by-tools.ts';
import type { WorkCopy } from './place-record.ts';

/** The folder by which Python's package managers know a package. Its name includes the version. */
const PYTHON_PACKAGE = /\.(dist|egg)-info$/;

/** Folders with other packages, or another website or program, than the owner's folder has at these places. */
export async function unbroughtFolders({ path, start }: WorkCopy, folder: string): Promise<string[]> {
  const earlier = { files: Object.keys(start).map((name) => name.replaceAll('/', sep)) };
  const { remade } = await survey(path, { earlier, forCopy: true, entersHistory: false });
  const unbrought: string[] = [];
  for (const rel of remade) {
    const contentOf = holdsPackages(basename(rel)) ? packagesIn : mayHoldOwnFiles(basename(rel)) && filesIn;
    if (!contentOf) continue;
    const [inCopy, inFolder] = await Promise.all([path, folder].map((place) => contentOf(join(place, rel))));
    if (inCopy !== inFolder) unbrought.push(rel);
  }
  return unbrought;
}

/** A text that is the same for two folders with the same files. No other folder has it if there are too many files. */
const filesIn = (folder: string) =>
  fingerprint(folder).then(
    ({ versions }) => JSON.stringify(versions),
    () => folder,
  );

/** A text that is the same for two folders with the same packages of Node or Python, in the same versions. */
async function packagesIn(folder: string): Promise<string> {
  const namesIn = async (rel: string) =>
    (await entriesOf(join(folder, rel)).catch(() => [])).map(({ name }) => join(rel, name));
  const namesInAll = async (rels: string[]) => (await Promise.all(rels.map(namesIn))).flat();
  const names = await namesIn('');
  names.push(...(await namesInAll(names.filter((name) => name.startsWith('@')))));
  const ofNode = await mapFewAtOnce(4, names, async (rel) => {
    const digest = await sha256File(join(folder, rel, 'package.json'));
    return digest ? `${rel} ${digest}` : [];
  });
  const ofPython = await namesInAll((await namesIn('lib')).map((rel) => join(rel, 'site-packages')));
  return [...ofNode.flat(), ...ofPython.filter((rel) => PYTHON_PACKAGE.test(rel))].sort().join('\n');
}
