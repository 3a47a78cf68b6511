// How long an agent's searches for texts and for files take over a thousand files, compared with Node's plain blocking
// calls, and how fast the window reacts meanwhile.
import { lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { findFiles } from '../../app/src/local-actions/executors/find-files.ts';
import { searchText } from '../../app/src/local-actions/executors/search-text.ts';
import type { KindRow } from '../../app/src/local-actions/kind-row.ts';
import { readAction } from '../../app/src/local-actions/outbox-action.ts';
import { addRule } from '../../app/src/permissions/policy-changes.ts';
import { bridgeCalls } from '../support/bridge-calls.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { frameMs } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openWorkFolder } from '../support/work-folder.ts';

const FILES = 1000;
const ROUNDS = 15;
/** How many searches at the beginning don't count, since they include compiling the code. */
const WARM_UP = 10;
const rows = { search_text: searchText, find_files: findFiles } satisfies Record<string, KindRow>;

interface Search {
  name: string;
  kind: keyof typeof rows;
  payload: Record<string, unknown>;
  /** What Node's plain calls do with each file, for comparison. */
  plainly(file: string): unknown;
  factor: number;
}

// A search should take at most 3 times as long as the plain calls. Most of that is waiting for Node's file threads:
// blocking calls would let one slow drive freeze the windows. Three searches may take longer: one needs a watchdog
// thread for its pattern, one checks every file against the owner's permission rules, and one takes only 2 ms, so that
// the check for protected places is noticeable.
const text = { kind: 'search_text', plainly: readFileSync, factor: 3 } as const;
const words: Search = { ...text, name: 'for words', payload: { query: 'Sourdough' } };
const searches: Search[] = [
  words,
  { ...text, name: 'for a pattern', payload: { query: '^sour\\w+ \\d+$', regex: true }, factor: 4 },
  { name: 'by name', kind: 'find_files', payload: { name_glob: '*00.md' }, plainly() {}, factor: 5 },
  {
    name: 'by age',
    kind: 'find_files',
    payload: { modified_since: '2999-01-01' },
    plainly: lstatSync,
    factor: 3,
  },
];

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const { folder, ask } = await openWorkFolder(app);
    fill(folder);
    const figures = [];
    for (const search of searches) figures.push(await besidePlainCalls(search, folder));
    figures.push(await bridgeMeanwhile(app, ({ kind, payload }) => ask(kind, { ...payload, root: folder })));

    addRule({ effect: 'deny', kind: '*', pattern: join(folder, 'private') });
    addRule({ effect: 'ask', kind: '*', pattern: '**/*.key' });
    figures.push(await besidePlainCalls({ ...words, name: 'for words, under two rules', factor: 4 }, folder));
    return figures;
  } finally {
    await app.stop();
  }
}

/** Runs the search in this process, alternating with Node's plain file calls, so that both meet the same load. */
async function besidePlainCalls(
  { name, kind, payload, plainly, factor }: Search,
  root: string,
): Promise<Figure> {
  const action = readAction({ id: 'search', kind, payload: { ...payload, root } });
  const request = { kind, agent_id: 'agent-maya', path: root };
  const allowed = {
    action,
    request,
    judgedPlace: root,
    signal: new AbortController().signal,
    unprotected: false,
  };
  const ours: number[] = [];
  const plain: number[] = [];
  for (let round = 0; round < WARM_UP; round++) await rows[kind].execute(allowed);
  for (let round = 0; round < ROUNDS; round++) {
    const began = performance.now();
    walkPlainly(root, plainly);
    const between = performance.now();
    const { complete, count } = await rows[kind].execute(allowed);
    ours.push(performance.now() - between);
    plain.push(between - began);
    if (!complete || count !== (payload.modified_since ? 0 : 10))
      throw new Error(`${kind} ${name} found ${count}`);
  }
  return {
    name: `${kind} ${name}, 1,000 files`,
    unit: 'ms',
    value: median(ours),
    ...times(factor, median(plain)),
  };
}

function walkPlainly(folder: string, plainly: Search['plainly']) {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) walkPlainly(join(folder, entry.name), plainly);
    else plainly(join(folder, entry.name));
  }
}

/**
 * The longest time that a page's call to the main process takes during a search. For each search this is the median of
 * several rounds, since any single call may be slow.
 */
async function bridgeMeanwhile(
  { page }: PracticeApp,
  run: (search: Search) => Promise<{ status: string }>,
): Promise<Figure> {
  await bridgeCalls(page, { count: 20 });
  const longest = searches.map((): number[] => []);
  for (let round = 0; round < 5; round++) {
    for (const [index, search] of searches.entries()) {
      let status = '';
      void run(search).then((outcome) => (status = outcome.status));
      const calls: number[] = [];
      while (!status) calls.push(...(await bridgeCalls(page, { count: 50 })));
      if (status !== 'completed') throw new Error(`${search.kind} came back as ${status}`);
      longest[index]!.push(Math.max(...calls) / frameMs);
    }
  }
  const value = Math.max(...longest.map(median));
  return { name: 'longest bridge call during a search', unit: 'frames', value, mark: { atMost: 2 } };
}

/** Fills a folder like a project: 80 folders on two levels, files of 1 to 8 KB, some in Hebrew, one in 100 matches. */
function fill(root: string) {
  for (let count = 1; count <= FILES; count++) {
    const folder = join(root, `area-${count % 8}`, `topic-${count % 72}`);
    const line = `Order ${count}: two loaves of ${count % 5 ? 'rye' : 'שיפון'}, to be fetched before noon.\n`;
    mkdirSync(folder, { recursive: true });
    writeFileSync(
      join(folder, `note-${count}.md`),
      line.repeat(20 + (count % 120)) + (count % 100 ? '' : `sourdough ${count}\n`),
    );
  }
}
