/** Actions run side by side, except where they touch the same thing on this computer. */
import { resolve } from 'node:path';
import { makeTurns } from '../foundation/turns.ts';

/** `shell` is whatever is started through the system; `fs:writes` is the moment in which any file is written. */
export type ResourceKey =
  'screen' | 'clipboard' | 'shell' | 'video:render' | `fs:${string}` | `control:${string}`;

const turns = makeTurns<ResourceKey>();

/** Runs the work once all earlier work on any of the keys has ended. */
export const withResources = turns.take;
export const mustWaitFor = turns.isTaken;

const lines = makeTurns();

/** A place in the line of what one conversation asks of the same things. */
export interface PlaceInLine {
  isFirst: boolean;
  /** Resolves when all that stood before has left. */
  first: Promise<void>;
  leave(): void;
}

/** What one conversation asks of a thing keeps its order from its arrival on, also while the owner is being asked. */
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
  /** Resolves when it has ended, or waits for the owner. */
  rests: Promise<void>;
}

const edits = new Set<Edit>();

export type PlaceAmongEdits = ReturnType<typeof joinEdits>;

/** A command that one conversation asks for finds the files as the edits leave them that it asked for before. */
export function joinEdits(conversation: string, isEdit: boolean) {
  const earlier = [...edits].filter((edit) => edit.conversation === conversation);
  const own: Edit = { conversation, rests: Promise.resolve() };
  let rest = () => {};
  const goOn = () => void (own.rests = new Promise((resolve) => (rest = resolve)));
  if (isEdit) {
    edits.add(own);
    goOn();
  }
  return {
    /** One that goes on after the owner's answer has another promise from then on. */
    earlierRest: () => earlier.map(({ rests }) => rests),
    rest: () => rest(),
    goOn,
    leave() {
      edits.delete(own);
      rest();
    },
  };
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
