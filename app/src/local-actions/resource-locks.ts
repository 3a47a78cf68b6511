/** Actions run side by side, except where they touch the same thing on this computer. */
import { resolve } from 'node:path';

/** `shell` is whatever is started through the system; `fs:writes` is every change of a file. */
export type ResourceKey =
  'screen' | 'clipboard' | 'shell' | 'video:render' | `fs:${string}` | `control:${string}`;

/** The end of the latest work that named each key. */
const chains = new Map<ResourceKey, Promise<unknown>>();

/**
 * Runs `work` once all earlier work on any of the keys has ended, well or not. All keys are taken in one step at the
 * call, so no two can wait for each other.
 */
export function withResources<Result>(keys: ResourceKey[], work: () => Promise<Result>): Promise<Result> {
  const result = Promise.all(keys.map((key) => chains.get(key))).then(work);
  const ended = Promise.allSettled([result]).then(() => {
    for (const key of keys) if (chains.get(key) === ended) chains.delete(key);
  });
  for (const key of keys) chains.set(key, ended);
  return result;
}

/** One key for a file however its path was written. Not a path to open. */
export function fileKey(path: string): ResourceKey {
  const named = path.trim();
  return `fs:${named ? resolve(named).toLowerCase() : '(unnamed)'}`;
}

/** The real mouse and keyboard have one owner at a time, and nobody waits for them. */
type SingleResource = 'computer';

const owners = new Map<SingleResource, string>();

export function acquire(resource: SingleResource, ownerId: string): { ok: boolean; owner: string } {
  const owner = owners.get(resource) ?? ownerId;
  owners.set(resource, owner);
  return { ok: owner === ownerId, owner };
}

export function release(resource: SingleResource, ownerId: string) {
  if (owners.get(resource) === ownerId) owners.delete(resource);
}

/** Empty when it is free. */
export function ownerOf(resource: SingleResource): string {
  return owners.get(resource) ?? '';
}
