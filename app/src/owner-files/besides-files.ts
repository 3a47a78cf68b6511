/** What a restore brings back besides ordinary files: links, empty folders, and repositories that were deleted. */
import { dirname, join, sep } from 'node:path';
import { atomicCopy } from '../foundation/atomic-write.ts';
import { lstat, mkdir, readlink, rmdir, symlink } from '../foundation/exact-names.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { discard } from './discard.ts';
import { repositoryOf } from './folder-survey.ts';
import { savedCopy, type Checkpoint } from './point-store.ts';

/** Without one of them git doesn't know its repository. */
const VITAL = ['HEAD', 'config', 'objects', 'refs'];

/** The point, and the real path of its folder today. */
interface Saved {
  point: Checkpoint;
  folder: string;
}

/** Their relative paths. A repository is one, named by its folder. */
export async function missingBesides(saved: Saved): Promise<string[]> {
  const { links = [], empty_folders = [] } = saved.point;
  const missing: string[] = [];
  for (const { rel, target } of links)
    if ((await targetAt(join(saved.folder, rel))) !== target) missing.push(rel);
  for (const rel of empty_folders.filter((each) => !repositoryOf(each))) {
    if (!(await isThere(join(saved.folder, rel)))) missing.push(rel);
  }
  for (const rel of repositoriesOf(saved)) if ((await stateOf(saved, rel)) !== 'whole') missing.push(rel);
  return missing;
}

/** `rel` is one of the missing. */
export async function bringBackBeside(saved: Saved, rel: string) {
  const path = join(saved.folder, rel);
  const link = saved.point.links?.find((each) => each.rel === rel);
  if (repositoryOf(rel)) return bringBackRepository(saved, rel);
  if (!link) return void (await mkdir(path, { recursive: true }));
  const present = await unlessMissing(lstat(path));
  if (present?.isDirectory())
    await rmdir(path); // fails unless it is empty
  else if (present) await discard(path);
  await mkdir(dirname(path), { recursive: true });
  await symlink(link.target, path);
}

/** Whether the folder was there when the point was taken. Also where an older point can't tell. */
export async function wasThere(point: Checkpoint, folder: string): Promise<boolean> {
  const { excluded = [], links = [], empty_folders, remade = [] } = point;
  if (!empty_folders || (await isThere(savedCopy(point.id, folder)))) return true;
  const others = [...excluded, ...links.map(({ rel }) => rel), ...empty_folders, ...remade];
  return others.some((rel) => rel === folder || rel.startsWith(folder + sep));
}

/**
 * A repository that is there goes on as it is: what the owner has committed since must not be lost. Only one that was
 * deleted, or damaged beyond use, comes back.
 */
async function stateOf({ point, folder }: Saved, rel: string): Promise<'whole' | 'damaged' | 'another'> {
  const present = await unlessMissing(lstat(join(folder, rel)));
  if (present?.isDirectory() && present.birthtimeMs > point.at_ms) return 'another';
  const had = (name: string) => filesOf(point, rel).some((file) => file.startsWith(join(rel, name)));
  for (const name of ['', ...VITAL.filter(had)]) {
    if (!(await isThere(join(folder, rel, name)))) return 'damaged';
  }
  return 'whole';
}

async function bringBackRepository(saved: Saved, rel: string) {
  const { point, folder } = saved;
  if ((await stateOf(saved, rel)) === 'another') await discard(join(folder, rel));
  for (const below of point.empty_folders ?? []) {
    if (repositoryOf(below) === rel) await mkdir(join(folder, below), { recursive: true });
  }
  for (const file of filesOf(point, rel)) {
    const path = join(folder, file);
    if (await isThere(path)) continue;
    await mkdir(dirname(path), { recursive: true });
    await atomicCopy(savedCopy(point.id, file), path);
  }
}

const repositoriesOf = ({ point }: Saved) => new Set((point.history ?? []).map(repositoryOf));
const filesOf = ({ history = [] }: Checkpoint, rel: string) =>
  history.filter((file) => repositoryOf(file) === rel);

/** Where the link at the path leads; empty when none is there. */
async function targetAt(path: string): Promise<string> {
  const found = await unlessMissing(lstat(path));
  return found?.isSymbolicLink() ? readlink(path) : '';
}
