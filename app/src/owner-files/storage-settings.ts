/**
 * Settings by which git finds what has been committed or fetched since a restore point: the format of branches, the
 * repository from which it reads files that it hasn't fetched yet, and "filters", programs such as Git LFS that store
 * the content of files elsewhere. They stay when the saved settings come back, since git couldn't read the owner's later
 * commits without them.
 */
import { join } from 'node:path';
import { readFile } from '../foundation/exact-names.ts';
import { refNames, type TwoStates } from './git-history.ts';
import { gitIn } from './git.ts';

type Setting = [name: string, value: string];

const VERSION = 'core.repositoryformatversion';

/** Set for the newer "reftable" format of branches. */
const BRANCHES = 'extensions.refstorage';

/** Names another repository whose files git fetches only when it needs them. */
const FETCHED_LATE = /^(remote\..+)\.(promisor|partialclonefilter)$/;

/** The arguments with which `git config` changes the saved settings so that git can read the present repository. */
export async function settingsToKeep({ saved, present }: TwoStates): Promise<string[][]> {
  const [had, has] = await Promise.all([saved, present].map(settingsIn));
  if (!had || !has) return [];
  const [known, now] = [new Map(had), new Map(has)];
  const others = new Set(has.flatMap(([name]) => FETCHED_LATE.exec(name)?.[1] ?? []));
  if (has.some(([name]) => name.startsWith('filter.') && !known.has(name)))
    for (const filter of await filtersIn(present)) others.add(filter).add(`filter.${filter}`);
  const kept = has.filter(([name, value]) => {
    if (name === BRANCHES || name === 'extensions.partialclone' || FETCHED_LATE.test(name))
      return known.get(name) !== value;
    return !known.has(name) && others.has(name.slice(0, name.lastIndexOf('.'))); // such as its address
  });
  const steps = kept.map(([name, value]) =>
    known.has(name) ? ['--replace-all', name, value] : ['--add', name, value],
  );
  if (known.has(BRANCHES) && !now.has(BRANCHES) && !(await hasNewerBranches(present)))
    steps.push(['--unset-all', BRANCHES]);
  const version = now.get(VERSION) ?? '';
  if (steps.length && version > (known.get(VERSION) ?? '')) steps.push(['--replace-all', VERSION, version]);
  return steps;
}

/** Whether the present settings are those that a restore would bring back. */
export async function areSettingsBack(states: TwoStates): Promise<boolean> {
  const [had, has] = await Promise.all([states.saved, states.present].map(settingsIn));
  if (!had || !has) return false;
  let back = had;
  for (const [how, name = '', value] of await settingsToKeep(states)) {
    if (how !== '--add') back = back.filter(([other]) => other !== name);
    if (value !== undefined) back.push([name, value]);
  }
  const sorted = (settings: Setting[]) => JSON.stringify(settings.map(String).sort());
  return sorted(back) === sorted(has);
}

/** The filters through which files in any branch were committed, as the `.gitattributes` files there name them. */
export async function filtersIn(repository: string): Promise<string[]> {
  const branches = [...(await refNames(repository))].filter((ref) => ref.startsWith('refs/heads/'));
  const asked = ['grep', '-h', '-o', '-E', 'filter=[^[:space:]]+', 'HEAD', ...branches];
  const printed = await gitIn(repository, [...asked, '--', ':(glob)**/.gitattributes']).catch(() => '');
  return [...new Set(printed.split('\n').flatMap((line) => line.split('=')[1] ?? []))];
}

/** Whether a repository has its branches in the "reftable" format. Its `HEAD` is then only there for older programs. */
export const hasNewerBranches = async (repository: string) =>
  String(await readFile(join(repository, 'HEAD')).catch(() => ''))
    .trim()
    .endsWith('/.invalid');

/** A repository's own settings, without files that they include. Undefined if git can't read them. */
async function settingsIn(repository: string): Promise<Setting[] | undefined> {
  const listed = ['config', '--file', join(repository, 'config'), '--list', '-z'];
  const printed = await gitIn(repository, listed).catch(() => undefined);
  return printed
    ?.split('\0')
    .filter(Boolean)
    .map((setting): Setting => {
      const [name = '', ...value] = setting.split('\n');
      return [name, value.join('\n')];
    });
}
