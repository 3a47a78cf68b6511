/** The folder and files that the owner gives a conversation. Only this conversation may use them. */
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { isInside, realPath } from '../foundation/real-path.ts';
import { WRITE_KINDS } from '../permissions/kind-groups.ts';
import { protectionOf } from '../permissions/protected-places.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import type { Uncovered } from '../shared/records/restore.ts';
import type { WorkView } from '../shared/records/work.ts';
import {
  changePlaces,
  inTurn,
  noPlace,
  placeKey,
  placeOf,
  readPlaces,
  refuse,
  workingFolder,
  type Whose,
  type WorkPlace,
} from './place-record.ts';

const MOST_FILES = 50;
const RECENT_KEPT = 20;
const RECENT_SHOWN = 6;

export function view(whose: Whose): WorkView {
  const { places, recent } = readPlaces();
  const place = places[placeKey(whose)] ?? noPlace();
  return {
    folder: place.folder,
    name: nameOf(place.folder),
    missing: Boolean(place.folder) && !existsSync(workingFolder(place)),
    files: place.files.map((path) => ({ path, name: nameOf(path), missing: !existsSync(path) })),
    copy: place.copy ? { path: place.copy.path } : null,
    recent: recent
      .filter(({ owner, folder }) => owner === whose.owner && folder !== place.folder && existsSync(folder))
      .slice(0, RECENT_SHOWN)
      .map(({ folder }) => ({ folder, name: nameOf(folder) })),
  };
}

export function choose(whose: Whose, chosen: string) {
  return inTurn(whose, () => {
    const { owner } = whose;
    const folder = admitted(chosen);
    changePlaces((record) => {
      const place = record.places[placeKey(whose)] ?? noPlace();
      if (place.copy && place.folder !== folder) refuse('copy_open');
      record.places[placeKey(whose)] = { ...place, folder, ...chosenNow(whose) };
      const others = record.recent.filter((entry) => entry.owner !== owner || entry.folder !== folder);
      record.recent = [{ owner, folder }, ...others].slice(0, RECENT_KEPT);
    });
  });
}

/** Adds files to those that the owner picked for the conversation. Adds all of them or none. */
export function chooseFiles(whose: Whose, chosen: string[]) {
  return inTurn(whose, () => {
    const added = chosen.map(admitted);
    changePlaces(({ places }) => {
      const place = places[placeKey(whose)] ?? noPlace();
      const files = [...new Set([...place.files, ...added])];
      if (files.length > MOST_FILES) refuse('too_many_files');
      places[placeKey(whose)] = { ...place, files, ...chosenNow(whose) };
    });
  });
}

/** Removes one picked file from the conversation, or without `file` its folder and all files. */
export function leave(whose: Whose, file = '') {
  return inTurn(whose, () =>
    changePlaces(({ places }) => {
      const place = places[placeKey(whose)];
      if (!place) return;
      if (!file && place.copy) refuse('copy_open');
      place.files = place.files.filter((picked) => picked !== file);
      if (!file || (!place.folder && !place.files.length)) delete places[placeKey(whose)];
    }),
  );
}

/** Conversations for which a file dialog is open. A new conversation may get its id before the owner has chosen. */
const choosing = new Set<Whose>();

/** Waits for the owner's choice in a file dialog. If the conversation gets another id meanwhile, so does `whose`. */
export async function whileChosen<Chosen>(whose: Whose, choice: Promise<Chosen>): Promise<Chosen> {
  choosing.add(whose);
  return choice.finally(() => choosing.delete(whose));
}

/** Moves what the owner picked for the conversation `from` to its new id, unless that id has a private copy open. */
export async function adopt(whose: Whose, from = '') {
  const before = { ...whose, conversation: from };
  const [left, taken] = [placeKey(before), placeKey(whose)];
  if (left === taken) return;
  for (const one of choosing) if (placeKey(one) === left) one.conversation = whose.conversation;
  // locks both ids, so that a message sent right afterwards waits for its folder
  await inTurn([before, whose], () =>
    changePlaces(({ places }) => {
      const waiting = places[left];
      if (!waiting || places[taken]?.copy) return;
      places[taken] = { ...waiting, at: Date.now() };
      delete places[left];
    }),
  );
}

/** The paths that the owner picked for the conversation whose agent asks for an action. */
export function pickedPaths(origin: ActionOrigin): string[] {
  const place = placeOfAsker(origin);
  return place ? [workingFolder(place), ...place.files].filter(Boolean) : [];
}

/** The owner's folder, if the conversation whose agent asks for an action works in a private copy of it; else empty. */
export function copiedFolder(origin: ActionOrigin): string {
  const { folder, copy } = placeOfAsker(origin) ?? noPlace();
  return copy ? folder : '';
}

/** What a private copy lacks of the owner's folder. Undefined if the conversation works in no such copy. */
export function missingInCopy(origin: ActionOrigin): (Uncovered & { folder: string }) | undefined {
  const { folder, copy } = placeOfAsker(origin) ?? noPlace();
  return copy?.left_out && { ...copy.left_out, folder };
}

/** Why a request is refused; empty if it isn't. While a private copy is open, the folder itself may not be changed. */
export function refusal(origin: ActionOrigin, { kind, path, cwd }: PolicyRequest): string {
  const target = kind === 'run_command' ? cwd : WRITE_KINDS.has(kind) && path;
  if (!target) return '';
  const { folder, copy } = placeOfAsker(origin) ?? noPlace();
  if (!copy || !isInside(target, folder) || isInside(target, copy.path)) return '';
  return `this conversation works in its own copy of the folder: use ${copy.path} in place of ${folder}`;
}

function placeOfAsker({
  agent_id: agent,
  conversation_id: conversation,
}: ActionOrigin): WorkPlace | undefined {
  return conversation ? placeOf({ owner: loadConfig().owner_id ?? '', agent, conversation }) : undefined;
}

/** A picked place's real path, so that equal places have equal paths. Refuses missing and protected places. */
function admitted(path: string): string {
  const real = realPath(path);
  if (!existsSync(real)) refuse('missing');
  if (protectionOf(path)) refuse('protected');
  return real;
}

const chosenNow = ({ agent }: Whose) => ({ agent_id: agent, at: Date.now() });
const nameOf = (path: string) => basename(path) || path;
