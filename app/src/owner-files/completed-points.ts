/**
 * Gives a restore point of a large folder the files that it had no room for, as soon as agents have changed them: copies
 * of their earlier versions are kept with later restore points, for example. Without these, the restore would leave them
 * as they are, and call them lost.
 */
import { dirname, join } from 'node:path';
import { link, lstat, mkdir } from '../foundation/exact-names.ts';
import { errorCode } from '../foundation/file-errors.ts';
import { newestRows } from './activity-log.ts';
import { besideJournal, JOURNALS } from './databases.ts';
import { pieceOf } from './file-sets.ts';
import { factsOf, isAfter, type SurveyedFile } from './folder-survey.ts';
import { addFiles } from './point-copies.ts';
import { changePoint, holderOf, readPoint, savedCopy, type Checkpoint } from './point-store.ts';
import { changesSince } from './step-changes.ts';

export async function completePoint(id: string) {
  const { folder = '', at_ms = 0, excluded = [], only } = (await readPoint(id)) ?? {};
  if (!excluded.length || only) return;
  const copies = await earlierCopies(at_ms);
  const pieceFor = pieceOf(excluded);
  const found = new Map<string, SurveyedFile>();
  for (const rel of excluded) {
    const copy = copies.get(join(folder, rel));
    const facts = copy ? await lstat(copy).catch(() => undefined) : undefined;
    if (facts && !isAfter(facts.mtimeMs, at_ms)) found.set(rel, { rel, ...factsOf(facts) });
  }
  if (!found.size) return;
  // files that are useless without each other come back together or not at all; a database's copy has its journals beside
  const isLacking = (rel: string) => !found.has(rel) && !besideJournal(rel);
  const incomplete = new Set(excluded.filter(isLacking).map(pieceFor));
  const added = [...found.values()].filter(({ rel }) => !incomplete.has(pieceFor(rel)));
  const holders = new Map<string, string[]>();
  for (const { rel } of added) {
    const [copy, place] = [copies.get(join(folder, rel))!, savedCopy(id, rel)];
    await mkdir(dirname(place), { recursive: true });
    for (const ending of ['', ...JOURNALS])
      await link(copy + ending, place + ending).catch((failure: unknown) => {
        if (!['EEXIST', ...(ending ? ['ENOENT'] : [])].includes(errorCode(failure))) throw failure;
      });
    holders.set(holderOf(copy), [...(holders.get(holderOf(copy)) ?? []), rel]);
  }
  for (const [holder, rels] of holders) {
    const other = holder === id ? undefined : await readPoint(holder);
    if (other) await changePoint(id, (own) => withFactsOf(rels, own, other));
  }
  if (added.length) await addFiles(id, added);
}

/** Maps the files that agents have changed since the time `since` to copies of what they were before. */
async function earlierCopies(since: number): Promise<Map<string, string>> {
  const rows = await newestRows(Infinity, ({ resolved_path }) => Boolean(resolved_path), since);
  const changes = [
    ...rows.map((row) => ({
      at: Date.parse(row.at),
      place: row.resolved_path!,
      copy: row.backup_path ?? '',
    })),
    ...(await changesSince(since, () => true)).flatMap(({ at, folder, files }) =>
      files.map(({ rel, earlier = '' }) => ({ at, place: join(folder, rel), copy: earlier })),
    ),
  ];
  return new Map(changes.sort((a, b) => b.at - a.at).map(({ place, copy }) => [place, copy]));
}

/** Takes the groups, accounts, access lists and tags of some files over from the record of another restore point. */
function withFactsOf(rels: string[], own: Checkpoint, other: Checkpoint): Checkpoint {
  const joined = <Value>(mine: Record<string, Value> = {}, others: Record<string, Value> = {}) => ({
    ...mine,
    ...Object.fromEntries(rels.flatMap((rel) => (Object.hasOwn(others, rel) ? [[rel, others[rel]!]] : []))),
  });
  return {
    ...own,
    groups: joined(own.groups, other.groups),
    owners: joined(own.owners, other.owners),
    attributes: joined(own.attributes, other.attributes),
  };
}
