/**
 * Second working trees of a git repository. In each, `.git` is a file that leads to a folder of git's own in the
 * repository (`worktrees`), with what is checked out and staged there.
 */
import { basename, dirname, join, resolve } from 'node:path';
import { atomicCopy, atomicWrite } from '../foundation/atomic-write.ts';
import { mkdir, readFile } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { gitFolderOf, headOf, spareName, type TwoStates } from './git-history.ts';
import { gitIn, makeWhole } from './git.ts';
import { allPoints, savedCopy, type Saved } from './point-store.ts';
import { filesBelow } from './repository-marks.ts';

/**
 * The path of a second working tree's `.git` file, as it is noted in `copy`, a copy of `data`, git's own folder for the
 * tree; empty if it isn't. Newer versions of git may note it relative to that folder.
 */
export async function fileOfTree(copy: string, data: string): Promise<string> {
  const noted = String(await readFile(join(copy, 'gitdir')).catch(() => '')).trim();
  return noted && resolve(data, noted);
}

/**
 * Makes sure that a second working tree whose `.git` file (`rel`) has come back also has git's own folder: without it,
 * git finds no repository there. That folder lies in the first working tree, which may be in another restore point than
 * the second.
 *
 * If an agent had moved the tree, and it stays at its new place as well, since the owner has worked there, the restored
 * tree gets a new folder: in a common one, what is staged in one tree would be staged in both. `others` are the `.git`
 * files that may belong to such a moved tree. Returns the path of the new folder.
 */
export async function bringBackDataOfTree(
  { point, folder }: Saved,
  rel: string,
  others: string[],
): Promise<string | undefined> {
  const file = join(folder, rel);
  const data = await gitFolderOf(file);
  const repository = dirname(dirname(data));
  if (basename(dirname(data)) !== 'worktrees' || !(await isThere(join(repository, 'HEAD')))) return undefined;
  // an agent may have put a link there, which would lead the copies elsewhere
  if (realPath(data) !== data) return undefined;
  let own = data;
  if (await isThere(data)) {
    const noted = await fileOfTree(data, data);
    let place = file;
    for (const other of [noted, ...others])
      if (other !== file && (await gitFolderOf(other)) === data) place = other;
    if (place !== noted) await atomicWrite(join(data, 'gitdir'), `${place}\n`, { overwrite: true });
    if (place === file) return undefined;
    for (let count = 2; await isThere(own); count++) own = `${data}-${count}`;
  }
  const distance = ({ at_ms }: { at_ms: number }) => Math.abs(at_ms - point.at_ms);
  for (const { id, folder: top } of (await allPoints()).sort((a, b) => distance(a) - distance(b))) {
    const path = pathBelow(top, data);
    const saved = path && savedCopy(id, path);
    // an earlier worktree, in another folder, may have had the same name
    if (!saved || (await fileOfTree(saved, data)) !== file) continue;
    for (const name of await filesBelow(saved, '.')) {
      await mkdir(dirname(join(own, name)), { recursive: true });
      if (!name.endsWith('.lock')) await atomicCopy(join(saved, name), join(own, name));
    }
    if (own !== data) await useFolder(file, own, saved);
    return own;
  }
  return undefined;
}

/**
 * Lets a second working tree use the folder `own`, a copy of `saved`. The tree gets a new branch at the commit that it
 * was on: the moved tree goes on with the old branch.
 */
async function useFolder(file: string, own: string, saved: string) {
  await makeWhole(dirname(dirname(saved)));
  const { branch, commit } = await headOf(saved);
  if (branch && commit) {
    const ref = spareName(branch, commit);
    await gitIn(dirname(dirname(own)), ['update-ref', ref, commit]);
    // not by git, which would log it, so that it would later look like the owner's work
    const head = String(await readFile(join(own, 'HEAD')));
    await atomicWrite(join(own, 'HEAD'), head.replace(branch, ref), { overwrite: true });
  }
  const former = String(await readFile(file)).trimEnd();
  const text = former.slice(0, -basename(saved).length) + basename(own);
  await atomicWrite(file, `${text}\n`, { overwrite: true });
}

/** Whether the `.git` file of a second working tree differs from the saved one only since `useFolder` has changed it. */
export async function hasOwnFolder({ saved, present }: TwoStates): Promise<boolean> {
  const [had = '', has = ''] = await Promise.all(
    [saved, present].map(async (file) => dirname(String(await readFile(file).catch(() => '')))),
  );
  const data = await gitFolderOf(present);
  return had === has && (await fileOfTree(data, data)) === present;
}
