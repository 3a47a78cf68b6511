/** Locks for resources that only one action at a time can use. Other actions run side by side. */
import { resolve } from 'node:path';
import { makeTurns } from '../foundation/turns.ts';

/**
 * `shell`: commands, and files and addresses that the system opens. `fs:writes`: the writing of any file. `fs:` and a
 * path: the writing of that file. `control:` and an id: one control session.
 */
export type ResourceKey =
  'screen' | 'clipboard' | 'shell' | 'video:render' | `fs:${string}` | `control:${string}`;

const turns = makeTurns<ResourceKey>();

/** Runs the work once all earlier work that locked any of the same keys has ended. */
export const withResources = turns.take;
export const mustWaitFor = turns.isTaken;

const lines = makeTurns();

/** An action's place in the queue of its conversation's actions that need the same resources. */
export interface PlaceInLine {
  isFirst: boolean;
  /** Resolves when all earlier actions have left the queue. */
  first: Promise<void>;
  leave(): void;
}

/** Queues an action for its resources: the conversation's later actions can't overtake it while the owner is asked. */
export function joinLine(conversation: string, keys: ResourceKey[]): PlaceInLine {
  const names = keys.map((key) => `${conversation} ${key}`);
  let leave = () => {};
  const left = new Promise<void>((resolve) => (leave = resolve));
  const place = { isFirst: !lines.isTaken(names), first: Promise.resolve(), leave };
  place.first = new Promise((resolve) => {
    void lines.take(names, () => {
      place.isFirst = true;
      resolve();
      return left;
    });
  });
  return place;
}

interface Edit {
  conversation: string;
  /** Resolves when the edit has ended or waits for the owner. */
  idle: Promise<void>;
}

const edits = new Set<Edit>();

export type EditOrder = ReturnType<typeof trackEdits>;

/**
 * Lets an action wait until earlier actions of its conversation have written their files (edits), so that its approval
 * card shows the files' new content.
 */
export function trackEdits(conversation: string, isEdit: boolean) {
  const earlier = [...edits].filter((edit) => edit.conversation === conversation);
  const own: Edit = { conversation, idle: Promise.resolve() };
  let endWork = () => {};
  const resume = () => void (own.idle = new Promise((resolve) => (endWork = resolve)));
  if (isEdit) {
    edits.add(own);
    resume();
  }
  return {
    /**
     * A promise for each earlier edit, which resolves when the edit has ended or waits for the owner. Call this again
     * after each wait: an edit that continues after the owner's answer has a new promise.
     */
    earlierIdle: () => earlier.map(({ idle }) => idle),
    pause: () => endWork(),
    resume,
    leave() {
      edits.delete(own);
      endWork();
    },
  };
}

/** The lock's key for a file, the same for all spellings of its path. The key can't be used to open the file. */
export function fileKey(path: string): ResourceKey {
  const named = path.trim();
  return `fs:${named ? resolve(named).toLowerCase() : '(unnamed)'}`;
}

/** `computer`: mouse and keyboard, for one control session at a time. Other sessions are refused and don't wait. */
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

/** The id of the session that uses the resource; empty if it is free. */
export function ownerOf(resource: SingleResource): string {
  return owners.get(resource) ?? '';
}
