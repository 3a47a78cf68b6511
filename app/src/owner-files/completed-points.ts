/**
 * Gives a restore point the files that it had no room for, and that a later one has as they were. In a large folder, each
 * restore point has the files that the command names: after several tasks, the first point has to bring back all of them.
 */
import { dirname, join } from 'node:path';
import { link, lstat, mkdir } from '../foundation/exact-names.ts';
import { errorCode } from '../foundation/file-errors.ts';
import { mapFewAtOnce } from '../shared/few-at-once.ts';
import { newestRows } from './activity-log.ts';
import { pieceOf } from './file-sets.ts';
import { factsOf, isAfter } from './folder-survey.ts';
import { addFiles } from './point-copies.ts';
import { allPoints, changePoint, readPoint, savedCopy, type Checkpoint } from './point-store.ts';
import { changesSince } from './step-changes.ts';

export async function completePoint(id: string) {
  const { folder = '', at_ms = 0, excluded = [], only } = (await readPoint(id)) ?? {};
  if (!excluded.length || only) return;
  const changedAt = await firstChanges(at_ms);
  const pieceFor = pieceOf(excluded);
  // a database without its journals, for example, would be of no use
  const pieces = new Set(excluded.filter((rel) => changedAt.has(join(folder, rel))).map(pieceFor));
  const lacking = new Set(excluded.filter((rel) => pieces.has(pieceFor(rel))));
  const points = (await allPoints()).filter(
    (point) => point.folder === folder && point.covered && !point.only && point.at_ms > at_ms,
  );
  for (const { id: later, at_ms: until } of points.reverse()) {
    const found = await mapFewAtOnce(3, [...lacking], async (rel) => {
      const isSame = (changedAt.get(join(folder, rel)) ?? Infinity) > until;
      const copy = isSame ? await lstat(savedCopy(later, rel)).catch(() => undefined) : undefined;
      return { rel, copy: copy && !isAfter(copy.mtimeMs, at_ms) ? copy : undefined };
    });
    const point = found.some(({ copy }) => copy) ? await readPoint(later) : undefined;
    const isHeld = new Set(point?.manifest);
    const incomplete = new Set(
      found.flatMap(({ rel, copy }) => (copy && isHeld.has(rel) ? [] : pieceFor(rel))),
    );
    const added = found.flatMap(({ rel, copy }) =>
      copy && !incomplete.has(pieceFor(rel)) ? { rel, ...factsOf(copy) } : [],
    );
    if (!point || !added.length) continue;
    for (const { rel } of added) {
      await mkdir(dirname(savedCopy(id, rel)), { recursive: true });
      await link(savedCopy(later, rel), savedCopy(id, rel)).catch(unlessThere);
      lacking.delete(rel);
    }
    const rels = added.map(({ rel }) => rel);
    await changePoint(id, (own) => ({ ...own, ...withFactsOf(rels, own, point) }));
    await addFiles(id, added);
  }
}

function unlessThere(failure: unknown) {
  if (errorCode(failure) !== 'EEXIST') throw failure;
}

/** Maps the files that agents have changed since the time `since` to the first such change. */
async function firstChanges(since: number): Promise<Map<string, number>> {
  const rows = await newestRows(Infinity, ({ resolved_path }) => Boolean(resolved_path), since);
  const changes = [
    ...rows.map(({ at, resolved_path = '' }) => ({ at: Date.parse(at), place: resolved_path })),
    ...(await changesSince(since, () => true)).flatMap(({ at, folder, files }) =>
      files.map(({ rel }) => ({ at, place: join(folder, rel) })),
    ),
  ];
  return new Map(changes.sort((a, b) => b.at - a.at).map(({ at, place }) => [place, at]));
}

/** Adds to a point's record what another one's tells of these files: their groups, accounts, access lists and tags. */
function withFactsOf(rels: string[], own: Checkpoint, other: Checkpoint) {
  const joined = <Value>(mine: Record<string, Value> = {}, others: Record<string, Value> = {}) => ({
    ...mine,
    ...Object.fromEntries(rels.flatMap((rel) => (Object.hasOwn(others, rel) ? [[rel, others[rel]!]] : []))),
  });
  return {
    groups: joined(own.groups, other.groups),
    owners: joined(own.owners, other.owners),
    attributes: joined(own.attributes, other.attributes),
  };
}
