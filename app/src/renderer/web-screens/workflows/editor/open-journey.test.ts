import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import { saveJourney } from '../approving.ts';
import { makeTranslate } from '../words.ts';
import { addNode, patchNode } from '../model/edits.ts';
import type { JourneyGraph } from '../model/graph.ts';
import { readJourney } from '../requests.ts';
import {
  updateWithoutEdit,
  applyEdit,
  changeGraph,
  changePage,
  isEdited,
  keepSaved,
  openJourney,
  redo,
  select,
  undo,
  type OpenJourney,
} from './open-journey.ts';

const tx = makeTranslate(speechOf('en'));
const step = (id: string) => ({ id, type: 'delay', label: id, position: { x: 0, y: 0 }, data: {} });
const journey = readJourney({
  ...{ id: 'j', name: 'Menu', status: 'approved', graph: { nodes: [step('a'), step('b')], edges: [] } },
});
const opened = openJourney(journey, tx);

const rename = (now: OpenJourney, name: string) => changePage(now, (page) => ({ ...page, name }), 'name');
const label = (now: OpenJourney, text: string) =>
  changeGraph(now, (graph) => patchNode(graph, 'a', { label: text }), 'a label');
const count = (graph: JourneyGraph) => ({ ...graph, analytics: { entered: 1 } });
const renamed = rename(opened, 'Lunch');
const fieldsOf = ({ edits, settings }: OpenJourney) => ({ ...edits.present, settings });

test('undo takes back all letters typed in one field at once, up to another edit', () => {
  let now = ['M', 'Me', 'Men'].reduce(rename, opened);
  now = label(now, 'First');
  now = rename(now, 'Lunch');
  const names = [undo(now), undo(undo(now)), undo(undo(undo(now)))].map(({ edits }) => edits.present.name);
  expect(names).toEqual(['Men', 'Men', 'Menu']);
  const back = undo(now);
  expect(undo(rename(back, 'Dinner')).edits.present.name).toBe('Men');
  expect(redo(back).edits.present.name).toBe('Lunch');
  expect(redo(rename(back, 'Dinner')).edits.present.name).toBe('Dinner');
});

test.each<[string, OpenJourney, boolean]>([
  [
    'opened with something to repair',
    openJourney({ ...journey, graph: { ...journey.graph, nodes: [] } }, tx),
    false,
  ],
  ['changed', rename(opened, 'Lunch'), true],
  ['changed to what it was', changePage(opened, (page) => page), false],
  ['changed and taken back', undo(rename(opened, 'Lunch')), false],
  ['given new counters', updateWithoutEdit(opened, count), false],
  ['changed, then given new counters', updateWithoutEdit(rename(opened, 'Lunch'), count), true],
  ['saved', keepSaved(renamed, fieldsOf(renamed)), false],
  ['saved and taken back', undo(keepSaved(renamed, fieldsOf(renamed))), true],
  [
    'saved, and given new counters meanwhile',
    keepSaved(updateWithoutEdit(renamed, count), fieldsOf(renamed)),
    false,
  ],
  ['changed while its save was on the way', keepSaved(renamed, fieldsOf(opened)), true],
])('a journey that is %s: does it hold something unsaved?', (_, now, is) => {
  expect(isEdited(now)).toBe(is);
});

test('a new name or new counters keep the approval, a new step ends it', async () => {
  const api = { save: async () => {} };
  const statusOf = async (now: OpenJourney) => (await saveJourney(api, journey, fieldsOf(now))).status;
  const longer = applyEdit(opened, addNode(opened.edits.present.graph, 'tag', { x: 0, y: 0 }, 'b', tx));
  const saved = [rename(updateWithoutEdit(opened, count), 'Lunch'), longer].map(statusOf);
  expect(await Promise.all(saved)).toEqual(['approved', 'draft']);
  expect(longer.selected.node).toBe(longer.edits.present.graph.nodes[2]!.id);
});

test('selecting a step or a connection opens its settings; selecting nothing keeps the panel', () => {
  const looking = { ...opened, panel: 'runs' as const };
  const shown = [{ node: 'b' }, { edge: 'a-b' }, {}].map((what) => select(looking, what));
  expect(shown.map(({ panel, previewed }) => [panel, previewed])).toEqual([
    ['edit', 'b'],
    ['edit', ''],
    ['runs', ''],
  ]);
});
