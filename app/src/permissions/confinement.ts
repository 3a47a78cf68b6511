// Checks whether a path lies in an agent's work folders, and refuses requests outside them.
import { exactForm, formIsInside, isReallyInside, realPath } from '../foundation/real-path.ts';
import {
  confines,
  type FolderAccess,
  type PermissionPolicy,
  type PolicyRequest,
} from '../shared/records/permission.ts';
import { holdsMoreThanOneProject, isDocument } from './documents.ts';
import { CONFINED_KINDS, RUNNING_KINDS, WRITE_KINDS } from './kind-groups.ts';
import { holdsFor, loadPolicy } from './policy-file.ts';

/** What work folders allow at `path`; "" if it is in none. The conversation's own, in `place`, are always writable. */
export function folderAccess(
  policy: PermissionPolicy,
  { agent_id, place = [] }: PolicyRequest,
  path: string | undefined,
): FolderAccess | '' {
  if (!path) return '';
  const form = exactForm(path);
  const holdsIt = (folder: string) => Boolean(folder) && formIsInside(form, exactForm(folder));
  if (place.some(holdsIt)) return 'write';
  const holding = foldersFor(policy, agent_id).filter((folder) => holdsIt(folder.path));
  if (!holding.length) return '';
  return holding.some(({ access }) => access === 'write') ? 'write' : 'read';
}

/**
 * Whether the mode "Accept edits" allows a file to be written. In a folder that contains the home folder or several
 * projects, it allows only documents, since some program might run other files.
 */
export function acceptsEdits(policy: PermissionPolicy, { agent_id, place = [], path = '' }: PolicyRequest) {
  const writable = foldersFor(policy, agent_id).filter(({ access }) => access === 'write');
  return (
    isDocument(path) ||
    [...place, ...writable.map((folder) => folder.path)].some(
      (folder) => folder && isReallyInside(path, folder) && !holdsMoreThanOneProject(folder, path),
    )
  );
}

/** Why a request is refused as outside the work folders, or "". Always "" until the owner has added such a folder. */
export function outsideWorkFolders(policy: PermissionPolicy, request: PolicyRequest): string {
  const { kind, path, cwd, dirs = [] } = request;
  const folders = foldersFor(policy, request.agent_id);
  if (!policy.confine || !CONFINED_KINDS.has(kind) || !folders.some(confines)) return '';

  const list = folders.map((folder) => folder.path).join(', ');
  const outside = (place: string) => `${place} is outside the work folders this computer allows (${list})`;
  const accessAt = (place: string) => folderAccess(policy, request, place);

  if (RUNNING_KINDS.has(kind)) {
    if (!cwd) return `a command runs only from inside a work folder: give cwd as one of ${list}`;
    if (accessAt(cwd) !== 'write') return outside(cwd);
    const stray = dirs.find((folder) => !accessAt(folder));
    return stray === undefined ? '' : outside(stray);
  }
  if (isPageAtAddress(request)) return '';
  if (!path) return `name a path inside a work folder: ${list}`;
  const access = accessAt(path);
  if (!access) return outside(path);
  return WRITE_KINDS.has(kind) && access === 'read' ? `${path} is in a read-only work folder` : '';
}

/** The real path of the folder that contains `path`: one of `picked`, any agent's work folder, or "". */
export function workFolderFor(path: string, picked: readonly string[] = []): string {
  if (!path) return '';
  const places = [...picked, ...loadPolicy().folders.map((folder) => folder.path)];
  const holding = places.find((place) => place && isReallyInside(path, place));
  return holding ? realPath(holding) : '';
}

export const isPageAtAddress = ({ kind, url }: PolicyRequest) => kind === 'view_page' && Boolean(url);

const foldersFor = (policy: PermissionPolicy, agentId: string) =>
  policy.folders.filter((folder) => holdsFor(folder, agentId));
