// Finds the tests that a change touches. A unit test is found by what it imports. Journeys run the built app, so they
// are found by name: a change in a folder `chat` touches the journeys in `tests/chat/` and those named `chat`.
import { run } from './run.mjs';

/** Maps the name of a folder to further names of journeys that a change in this folder touches. */
const alsoNamed = {
  accounts: ['session'],
  agents: ['sidebar'],
  'approval-card': ['approval-sheet', 'waiting'],
  bridge: ['channels'],
  calling: ['voice-campaigns'],
  control: ['control-browser', 'control-computer'],
  'capture-bar': ['switching'],
  captures: ['switching'],
  'control-banner': ['windows'],
  controls: ['frame'],
  conversations: ['conversation-panel', 'transcript'],
  'design-library': ['app-builder'],
  device: ['problems', 'session'],
  'test-routes': ['screen-channels'],
  'input-helper': ['control-computer'],
  layout: ['frame'],
  loader: ['updates'],
  look: ['frame'],
  making: ['making-kit', 'app-builder'],
  'chat-markdown': ['transcript'],
  media: ['files', 'made'],
  navigation: ['frame'],
  'old-app': ['switching'],
  'owner-files': ['taking-back'],
  place: ['chat'],
  plan: ['settings'],
  platform: ['channels', 'network-away'],
  policy: ['permissions'],
  releases: ['updates'],
  run: ['chat'],
  runs: ['chat'],
  scenes: ['chat'],
  'screen-bridges': ['screen-channels'],
  shell: ['desktop'],
  'live-team-bridge': ['live-team'],
  'team-dock': ['live-team'],
  video: ['made'],
  windows: ['desktop'],
  wizard: ['team-structure'],
};

/** This journey runs if the changed code has none of its own. It checks that the app starts and an agent answers. */
const mainRoad = 'tests/chat/chat.journey.ts';

const isUnitTest = (file) => /\.test\.tsx?$/.test(file);
export const isJourney = (file) => file.endsWith('.journey.ts');

/** Files that differ from the shared `main`, committed or not. Without an upstream branch the local `main` counts. */
export async function changedFiles() {
  const shared = await run('git', ['rev-parse', '--verify', '--quiet', 'main@{upstream}']);
  const lists = await Promise.all([
    git('diff', '--name-only', '-z', '--no-renames', '--merge-base', shared.stdout.trim() || 'main'),
    git('ls-files', '-z', '--others', '--exclude-standard'),
  ]);
  return lists.flatMap((list) => list.split('\0')).filter(Boolean);
}

async function git(...args) {
  const { code, stdout, output } = await run('git', args);
  if (code) throw new Error(`What has changed could not be found: ${output}`);
  return stdout;
}

/** The tests that the changed files touch. `imports` maps every module to those that it imports. */
export function testsTouchedBy(changed, imports) {
  const journeys = [...imports.keys()].filter(isJourney);
  const ofTests = changed.filter((file) => file.startsWith('tests/'));
  const ofCode = changed.filter((file) => /^(app\/|practice-platform\/|tools\/build|package)/.test(file));
  const touched = new Set([
    ...withImporters(changed, imports).filter(isUnitTest),
    ...withImporters(ofTests, imports).filter(isJourney),
    ...ofCode.filter((file) => !isUnitTest(file)).flatMap((file) => journeysOf(file, journeys)),
  ]);
  return [...touched].filter((file) => imports.has(file)).sort();
}

function withImporters(files, imports) {
  const found = new Set(files);
  for (const file of found) {
    for (const [importer, imported] of imports) if (imported.includes(file)) found.add(importer);
  }
  return [...found];
}

/** The journeys that a change of this file touches: those of its innermost folder that has any. */
function journeysOf(file, journeys) {
  for (const folder of file.split('/').slice(1, -1).reverse()) {
    const names = [folder, ...(alsoNamed[folder] ?? [])];
    const found = journeys.filter((journey) => names.some((name) => isNamed(journey, name)));
    if (found.length) return found;
  }
  return [mainRoad];
}

const isNamed = (journey, name) => ['/', '.', '-'].some((after) => journey.includes(`/${name}${after}`));
