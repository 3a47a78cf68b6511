/** Finds the file that an action means. Approval card, policy, locks and effect all use these functions. */
import { join, resolve } from 'node:path';
import { isFolder } from '../../foundation/file-errors.ts';
import { fittingName } from '../../foundation/fitting-name.ts';
import { isUnseenPlace } from '../../foundation/network-path.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { nameFromUrl } from '../../shared/web-address.ts';
import { shell } from '../../shell/index.ts';
import { absolutePath } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';

type Payload = OutboxAction['payload'];

const LONGEST_NAME = 180;

/** The absolute path that an action names. Throws if the action names none, before the owner is asked. */
export function requiredPath(named: unknown, otherwise = 'path is required'): string {
  const path = absolutePath(named);
  if (!path) throw new Error(otherwise);
  return path;
}

/** Where an action writes its file: at the path that the action names, or else in Downloads. */
export function targetPath(payload: Payload): string {
  return (
    absolutePath(textOrJson(payload.path).trim()) ?? join(shell.app.folder('downloads'), fileName(payload))
  );
}

/** Like `targetPath`, but the path may also be a folder to download into. */
export function downloadTarget(payload: Payload): string {
  const path = textOrJson(payload.path).trim();
  const named = absolutePath(path.replace(/\\$/, '/')) ?? '';
  const namesFolder = /[\\/]$/.test(path) || (named && !isUnseenPlace(named) && isFolder(named));
  return namesFolder ? resolve(named, fileName(payload)) : targetPath(payload);
}

/** Turns an untrusted name into a plain file name without folders. If nothing is left of it, returns "download". */
export function safeFileName(name: string): string {
  const last = name.split(/[\\/]/).findLast(Boolean) ?? '';
  const plain = cut(last, LONGEST_NAME).replace(/[<>:|?*"\x00-\x1f]/g, '_');
  return /^\.*$/.test(plain) ? 'download' : fittingName(plain);
}

function fileName({ filename, url }: Payload): string {
  return safeFileName(textOrJson(filename) || nameFromUrl(textOrJson(url)));
}
