/** Restores links, folders and repositories: what a restore point holds besides ordinary files. */
import { dirname, join, sep } from 'node:path';
import { lstat, lutimes, readlink, rmdir, symlink } from '../foundation/exact-names.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { discard } from './discard.ts';
import { bringBackFolder, foldersThatDiffer, makeFolder } from './folder-permissions.ts';
import { repositoryAmong } from './folder-survey.ts';
import { savedCopy, type Checkpoint, type Difference, type Saved } from './point-store.ts';
import { repositoryDifferences } from './repositories.ts';
import { bringBackRepository } from './repository-back.ts';

/** Differences in links, folders and repositories. Only a repository's settings are compared file by file. */
export async function otherDifferences(saved: Saved): Promise<Difference[]> {
  const { links = [], empty_folders = [], repositories } = saved.point;
  const repositoryOf = repositoryAmong(repositories);
  const differences: Difference[] = [];
  /** Links in repositories, such as hooks that lead to a file of the project. They come after the repositories. */
  const inRepositories: Difference[] = [];
  for (const { rel, target } of links)
    if ((await targetAt(join(saved.folder, rel))) !== target)
      (repositoryOf(rel) ? inRepositories : differences).push({ rel, does: 'recreate' });
  for (const rel of empty_folders.filter((each) => !repositoryOf(each))) {
    if (!(await isThere(join(saved.folder, rel)))) differences.push({ rel, does: 'recreate' });
  }
  return [
    ...differences,
    ...(await foldersThatDiffer(saved)),
    ...(await repositoryDifferences(saved)),
    ...inRepositories,
  ];
}

/** Brings back a link, folder or repository. With `bringsAll`, also branches and the like that the owner has deleted. */
export async function bringBackOther(saved: Saved, difference: Difference, bringsAll: boolean) {
  const { rel } = difference;
  const path = join(saved.folder, rel);
  const link = saved.point.links?.find((each) => each.rel === rel);
  const repository = repositoryAmong(saved.point.repositories)(rel);
  if (!link)
    return repository ? bringBackRepository(saved, difference, bringsAll) : bringBackFolder(saved, rel);
  // alone, the link would look like a damaged repository
  if (repository && repository !== rel && !(await isThere(join(saved.folder, repository)))) return;
  const present = await unlessMissing(lstat(path));
  if (present?.isDirectory())
    await rmdir(path); // fails unless the folder is empty
  else if (present) await discard(path);
  await makeFolder(saved.point, dirname(path));
  await symlink(link.target, path);
  if (link.mtimeMs !== undefined) await lutimes(path, link.mtimeMs / 1000);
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
