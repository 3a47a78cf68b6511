/** Restores links, pipes, folders and repositories: what a restore point holds besides ordinary files. */
import { execFile } from 'node:child_process';
import { dirname, join, sep } from 'node:path';
import { promisify } from 'node:util';
import { lstat, lutimes, onDisk, readlink, rmdir, symlink } from '../foundation/exact-names.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { discard } from './discard.ts';
import { bringBackFolder, foldersThatDiffer, makeFolder } from './folder-permissions.ts';
import { repositoryAmong } from './folder-survey.ts';
import { giveTo } from './other-owners.ts';
import { savedCopy, type Checkpoint, type Difference, type Saved } from './point-store.ts';
import { repositoryDifferences } from './repositories.ts';
import { bringBackRepository } from './repository-back.ts';

/** Differences in links, pipes, folders and repositories. Only a repository's settings are compared file by file. */
export async function otherDifferences(saved: Saved): Promise<Difference[]> {
  const { links = [], pipes = [], empty_folders = [], repositories } = saved.point;
  const repositoryOf = repositoryAmong(repositories);
  const differences: Difference[] = [];
  /** Links in repositories, such as hooks that lead to a file of the project. They come after the repositories. */
  const inRepositories: Difference[] = [];
  for (const { rel, target } of links)
    if ((await targetAt(join(saved.folder, rel))) !== target) {
      const isBegunAnew = Boolean(repositoryOf(rel)) && (await isThere(join(saved.folder, rel, 'HEAD')));
      const difference: Difference = { rel, does: 'recreate', ...(isBegunAnew && { isBegunAnew }) };
      (repositoryOf(rel) ? inRepositories : differences).push(difference);
    }
  const others = [...empty_folders.filter((rel) => !repositoryOf(rel)), ...pipes.map(({ rel }) => rel)];
  for (const rel of others)
    if (!(await isThere(join(saved.folder, rel)))) differences.push({ rel, does: 'recreate' });
  return [
    ...differences,
    ...(await foldersThatDiffer(saved)),
    ...(await repositoryDifferences(saved)),
    ...inRepositories,
  ];
}

/** Brings back a link, pipe, folder or repository. With `bringsAll`, also branches that the owner has deleted. */
export async function bringBackOther(saved: Saved, difference: Difference, bringsAll: boolean) {
  const { rel } = difference;
  const path = join(saved.folder, rel);
  const { links = [], pipes, repositories } = saved.point;
  const link = links.find((each) => each.rel === rel);
  const pipe = pipes?.find((each) => each.rel === rel);
  const repository = repositoryAmong(repositories)(rel);
  if (pipe) {
    await makeFolder(saved.point, dirname(path));
    await makePipe(path);
    return giveTo(path, pipe);
  }
  if (link) {
    // a link on its own, without the rest of its repository, would look like a damaged repository
    const isAlone = repository && repository !== rel && !(await isThere(join(saved.folder, repository)));
    return isAlone ? undefined : bringBackLink(saved, link);
  }
  if (!repository) return bringBackFolder(saved, rel);
  const inside: SavedLink[] = [];
  for (const each of links)
    if (each.rel.startsWith(rel + sep) && (await targetAt(join(saved.folder, each.rel))) === each.target)
      inside.push(each);
  await bringBackRepository(saved, difference, bringsAll);
  // if the saved repository has taken the place of the present one, these links are gone with that
  for (const each of inside) await bringBackLink(saved, each);
}

type SavedLink = NonNullable<Checkpoint['links']>[number];

async function bringBackLink({ point, folder }: Saved, { rel, target, mtimeMs }: SavedLink) {
  const path = join(folder, rel);
  if ((await targetAt(path)) === target) return;
  const present = await unlessMissing(lstat(path));
  // a new repository, or its samples of hooks, may stand where the link was; any other folder must be empty
  if (present?.isDirectory()) await (repositoryAmong(point.repositories)(rel) ? discard(path) : rmdir(path));
  else if (present) await discard(path);
  await makeFolder(point, dirname(path));
  await symlink(target, path);
  if (mtimeMs !== undefined) await lutimes(path, mtimeMs / 1000);
}

/** Makes a named pipe, for which Node has no function. The path is handed over as bytes: it may not be UTF-8. */
async function makePipe(path: string) {
  const bytes = [...Buffer.from(onDisk(path))].map((byte) => `\\${byte.toString(8).padStart(3, '0')}`);
  const words = ['-c', 'mkfifo -m 600 -- "$(printf "$1")"', 'sh', bytes.join('')];
  await promisify(execFile)('/bin/sh', words, { env: { PATH: '/usr/bin:/bin' } });
}

/** Whether the folder existed when the restore point was taken. True for older points, which don't list folders. */
export async function wasThere(point: Checkpoint, folder: string): Promise<boolean> {
  const { excluded = [], links = [], empty_folders, folders, remade = [] } = point;
  if (folders?.some(({ rel }) => rel === folder)) return true;
  if (!empty_folders || (await isThere(savedCopy(point.id, folder)))) return true;
  const others = [...excluded, ...links.map(({ rel }) => rel), ...empty_folders, ...remade];
  return others.some((rel) => rel === folder || rel.startsWith(folder + sep));
}

/** The target of the link at the path; empty if there is none or it can't be read. */
async function targetAt(path: string): Promise<string> {
  const found = await lstat(path).catch(() => undefined);
  return found?.isSymbolicLink() ? readlink(path) : '';
}
