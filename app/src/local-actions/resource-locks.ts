/** Locks for what actions share on this computer. Everything else runs side by side. */
import { resolve } from 'node:path';
import { makeTurns } from '../foundation/turns.ts';

/** `shell`: programs started by the system. `fs:writes`: the writing of any file. */
export type ResourceKey =
  'screen' | 'clipboard' | 'shell' | 'video:render' | `fs:${string}` | `control:${string}`;

const turns = makeTurns<ResourceKey>();

/** Runs the work once all earlier work on any of the keys has ended. */
export const withResources = turns.take;
export const mustWaitFor = turns.isTaken;

const lines = makeTurns();

/** An action's place in the queue of its conversation's actions that need the same things. */
export interface PlaceInLine {
  isFirst: boolean;
  /** Resolves when all earlier ones have left. */
  first: Promise<void>;
  leave(): void;
}

/** Keeps the actions of a conversation in their order, also while the owner is being asked about one of them. */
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

/** Lets an action wait for the earlier edits of its conversation, so that its card shows the edited files. */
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
    /** Call it again after each wait: an edit that continues after the owner's answer has a new promise. */
    earlierIdle: () => earlier.map(({ idle }) => idle),
    pause: () => endWork(),
    resume,
    leave() {
      edits.delete(own);
      endWork();
    },
  };
}

/** The key for a file, the same for all spellings of its path. Not a path to open. */
export function fileKey(path: string): ResourceKey {
  const named = path.trim();
  return `fs:${named ? resolve(named).toLowerCase() : '(unnamed)'}`;
}

/** The mouse and keyboard can be used by one session at a time. Others are refused instead of waiting. */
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
