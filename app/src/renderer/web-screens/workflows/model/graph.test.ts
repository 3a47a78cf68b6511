import { describe, expect, test } from 'vitest';
import { makeTranslate } from '../words.ts';
import { speechOf } from '../../runtime/speech.ts';
import { allIssues, platformIssues, validateJourney } from './checks.ts';
import {
  addNode,
  changeType,
  duplicateNode,
  insertNodeOnEdge,
  patchNode,
  placeBeside,
  quickEdit,
  upstreamButtonTitles,
} from './edits.ts';
import { nodeStats } from './figures.ts';
import {
  defaultNodeData,
  edgeConditionLabel,
  journeyGraphOf,
  layoutJourney,
  mirrorForCanvas,
  normalizeJourneyGraph,
  type JourneyGraph,
} from './graph.ts';
import { socialMessageProblems } from './social.ts';

const speech = speechOf('en');
const { say } = speech;
const tx = makeTranslate(speech);
const graphOf = (nodes: unknown[], edges: object[] = []): JourneyGraph =>
  journeyGraphOf({ graph: { nodes, edges } });
const step = (id: string, type = 'delay', data = {}) => ({
  ...{ id, type, label: id, position: { x: 0, y: 0 }, data },
});
const edge = (source: string, target: string, condition = {}) => ({
  ...{ id: `${source}-${target}`, source, target, label: '', condition },
});
const chain = (...ids: string[]) => ids.slice(1).map((id, at) => edge(ids[at]!, id));

describe('opening a stored journey', () => {
  test('a sound workflow is returned unchanged, and a broken one is repaired', () => {
    const sound = graphOf([step('a'), step('b')], chain('a', 'b'));
    expect(normalizeJourneyGraph(sound, tx)).toBe(sound);
    const { data: _, ...bare } = step('b');
    for (const broken of [
      graphOf([step('a'), bare], chain('a', 'b')),
      graphOf([{ ...step('a'), position: { x: 0.4, y: 'far' } }]),
      graphOf([step('a'), step('b')], [edge('a', 'b'), edge('a', 'b')]),
      graphOf([step('a')], chain('a', 'gone')),
    ]) {
      const mended = normalizeJourneyGraph(broken, tx);
      expect(mended).not.toBe(broken);
      expect(normalizeJourneyGraph(mended, tx)).toBe(mended);
    }
  });

  test('kinds, names, ids and positions are made sound, and connections follow them', () => {
    const { nodes, edges } = normalizeJourneyGraph(
      graphOf(
        [{ id: 'x', type: 'Branch ' }, { id: 'x', label: 'workflow.node.delay', type: 'delay' }, 'noise', {}],
        [{ source: 'x', target: 'whatsapp_message_3', label: 'workflow.edge.sent' }],
      ),
      tx,
    );
    expect(nodes.map(({ id, type, label, position: { x, y } }) => [id, type, label, x, y])).toEqual([
      ['x', 'condition', 'Condition', 120, 180],
      ['x_2', 'delay', 'Delay', 440, 340],
      ['whatsapp_message_3', 'whatsapp_message', 'WhatsApp message', 760, 500],
    ]);
    expect(edges).toEqual([
      { id: 'edge_1', source: 'x_2', target: 'whatsapp_message_3', label: '', condition: {} },
    ]);
  });

  test('a workflow without steps gets the default ones', () => {
    const { nodes, edges } = normalizeJourneyGraph(graphOf(['noise'], [edge('a', 'b')]), tx);
    expect(nodes.map(({ id }) => id)).toEqual(['first_template', 'wait_reply', 'fallback_message', 'end']);
    expect(edges.map(({ id }) => id)).toEqual(['e_template_wait', 'e_wait_message', 'e_message_end']);
  });
});

describe('arranging', () => {
  const places = (graph: JourneyGraph, heights?: Map<string, number>) =>
    Object.fromEntries(layoutJourney(graph, heights).nodes.map(({ id, position: { x, y } }) => [id, [x, y]]));

  test('a step’s column is the length of the longest way to it, and loops don’t count', () => {
    const steps = [
      step('t', 'whatsapp_template'),
      step('wait'),
      step('if'),
      step('end'),
      step('lost'),
      step('too'),
    ];
    const graph = graphOf(steps, [
      ...chain('t', 'wait', 'if', 'wait'),
      edge('t', 'end'),
      edge('if', 'end'),
      edge('lost', 'too'),
      edge('too', 'lost'),
    ]);
    expect(places(graph)).toEqual({
      ...{ t: [120, 130], wait: [480, 130], if: [840, 130], end: [1200, 130] },
      ...{ lost: [1560, 130], too: [1920, 130] },
    });
  });

  test('steps of one column stand under each other, by their measured height', () => {
    const graph = graphOf([step('a'), step('b'), step('c')], [edge('a', 'b'), edge('a', 'c')]);
    expect(places(graph).c).toEqual([480, 330]);
    expect(places(graph, new Map([['b', 300.4]])).c).toEqual([480, 478]);
  });

  test('a mirrored place leads back', () => {
    expect(mirrorForCanvas({ x: 100, y: 40 }, 'rtl')).toEqual({ x: -386, y: 40 });
    expect(mirrorForCanvas({ x: -386, y: 40 }, 'rtl')).toEqual({ x: 100, y: 40 });
  });
});

test.each([
  [{ weight: 3 }, '3'],
  [{}, ''],
  [{ type: 'field', field: 'email', operator: 'exists' }, 'email exists '],
  [{ type: 'any_of', rules: [{}, {}] }, 'Any condition · 2'],
  [{ type: 'contains', text: 'yes' }, 'Reply contains: yes'],
  [{ type: 'contains_any', values: ['yes', 'sure'] }, 'Any of: yes, sure'],
])('a connection with %j says “%s”', (condition, label) => {
  expect(edgeConditionLabel(condition, tx)).toBe(label);
});

describe('the check', () => {
  const found = (graph: JourneyGraph) => validateJourney(graph, tx, say).map(({ message }) => message);

  test('an empty journey has one error', () => {
    expect(found(graphOf([]))).toEqual(['This workflow has no steps.']);
  });

  test('a workflow begins at its first template, a social one at the step that nothing leads to', () => {
    const steps = [
      step('wait', 'wait_reply'),
      step('t', 'whatsapp_template', { template_name: 'hi' }),
      step('end', 'end'),
    ];
    expect(found(graphOf(steps, [edge('wait', 'end'), edge('t', 'end')]))).toEqual([
      'wait: nothing leads to this step',
    ]);
    const social = [step('ask', 'wait_reply'), step('m', 'social_message', { body: 'Hi' })];
    expect(found(graphOf(social, [edge('ask', 'm')]))).toEqual(['m: nothing follows this step']);
  });

  test('missing templates, texts, branches and steps are reported', () => {
    const steps = [
      step('t', 'whatsapp_template'),
      step('if', 'condition'),
      step('m', 'whatsapp_message'),
      step('end', 'end'),
    ];
    expect(found(graphOf(steps, [...chain('t', 'if', 'm', 'end'), edge('t', 'gone')]))).toEqual([
      't: choose a template',
      'm: the message is empty',
      'Broken connection t-gone: missing source or target.',
      'if: add an “Otherwise” branch',
    ]);
  });

  test.each([
    [{ body: '', buttons: [], image_url: '' }, ['m: the image needs a link that starts with https://']],
    [{ body: 'x'.repeat(700), buttons: [] }, []],
    [
      { body: 'x'.repeat(700), buttons: [{ type: 'reply', title: 'Yes' }] },
      ['m: the message is too long, up to 640 characters'],
    ],
    [{ body: 'Hi', buttons: [{ title: 'Yes' }, { title: 'YES ' }] }, ['m: two buttons have the same text']],
    [
      { body: 'Hi', buttons: [{ type: 'url', title: '{{name}}', url: 'http://x' }] },
      ['m: a button text cannot hold a variable', 'm: a link button needs a link that starts with https://'],
    ],
  ])('a social message %#', (data, problems) => {
    expect(socialMessageProblems({ type: 'social_message', data }, 'm', say)).toEqual(problems);
  });

  test('the platform’s findings are read in the screen’s language', () => {
    const answer = { errors: ['חסר שולח / No sender'], warnings: ['Only English'] };
    expect(platformIssues(answer, 'en').map(({ message }) => message)).toEqual(['No sender', 'Only English']);
    expect(platformIssues(answer, 'he').map(({ message }) => message)).toEqual(['חסר שולח', 'Only English']);
  });

  test('problems that we and the platform both find in a social workflow are listed once', () => {
    const count = (type: string) => {
      const graph = graphOf([step('m', type, { body: '', buttons: [] })]);
      const ours = validateJourney(graph, tx, say);
      return allIssues(graph, ours, { errors: ['Empty'] }, 'en').length - ours.length;
    };
    expect([count('social_message'), count('whatsapp_message')]).toEqual([0, 1]);
  });
});

describe('editing', () => {
  const graph = graphOf(
    [step('a'), step('b')],
    [{ ...edge('a', 'b', { type: 'tag', value: 'vip' }), label: 'VIP' }],
  );

  test('an added step follows the one it was added on', () => {
    const edit = addNode(graph, 'split', { x: 10.6, y: 0 }, 'b', tx);
    expect(edit.graph.edges.at(-1)).toMatchObject({ source: 'b', target: edit.node, condition: {} });
    const branch = addNode(edit.graph, 'tag', { x: 0, y: 0 }, edit.node!, tx);
    expect(branch.graph.edges.at(-1)!.condition).toEqual({ weight: 1 });
    const beside = placeBeside(graph, 'a')!;
    const next = addNode(graph, 'tag', beside, 'a', tx).graph;
    expect([beside, placeBeside(next, 'a'), placeBeside(graph, '')]).toEqual([
      { x: 380, y: 0 },
      { x: 380, y: 200 },
      undefined,
    ]);
  });

  test('when a step is inserted into a connection, the condition stays on the part before it', () => {
    const { graph: grown, node } = insertNodeOnEdge(graph, 'a-b', 'delay', tx)!;
    expect(grown.edges.map(({ source, target, label }) => [source, target, label])).toEqual([
      ['a', node, 'VIP'],
      [node, 'b', ''],
    ]);
  });

  test('a copy is named and lies beside its original; a reply branch follows the selected step', () => {
    expect(duplicateNode(graph, 'a', tx)!.graph.nodes.at(-1)).toMatchObject({
      ...{ label: 'a copy', position: { x: 340, y: 40 } },
    });
    const [, , , condition, message] = quickEdit(graph, 'reply_branch', 'a', tx)!.graph.nodes;
    expect([condition!.position, message!.type]).toEqual([{ x: 720, y: -90 }, 'whatsapp_message']);
    expect(quickEdit(graphOf([]), 'reminder', '', tx)).toBeUndefined();
  });

  test.each([
    ['a message that waits for an answer', 't', [step('t', 'whatsapp_template'), step('w', 'wait_reply')]],
    ['its wait', 'w', [step('t', 'whatsapp_template'), step('w', 'wait_reply')]],
    ['a message with something behind it', 't', [step('t', 'whatsapp_template'), step('w', 'tag')]],
    ['the end', 'w', [step('t', 'whatsapp_template'), step('w', 'end')]],
  ])('a reminder and a reply branch added on %s are reached', (_, selected, nodes) => {
    const before = graphOf(nodes, chain('t', 'w'));
    for (const kind of ['reminder', 'reply_branch'] as const) {
      const { graph: after, node } = quickEdit(before, kind, selected, tx)!;
      const unreached = /never taken|nothing leads/;
      expect(validateJourney(after, tx, say).filter(({ message }) => unreached.test(message))).toEqual([]);
      expect(after.edges.some(({ target }) => target === node)).toBe(true);
    }
    const { graph: longer } = addNode(before, 'sms', { x: 0, y: 0 }, 't', tx);
    expect(
      validateJourney(longer, tx, say)
        .map(({ message }) => message)
        .join(),
    ).not.toMatch(/never taken/);
    const second = graphOf(
      [...nodes, step('late', 'whatsapp_message')],
      [...chain('t', 'w'), edge('t', 'late')],
    );
    const told = validateJourney(second, tx, say).map(({ message }) => message);
    expect(told).toContain('t: the branch to “late” is never taken');
  });

  test('a second reminder on the same message comes later than the first; a wait without an end never times out', () => {
    const message = graphOf([step('t', 'whatsapp_template'), step('w', 'wait_reply')], chain('t', 'w'));
    const once = quickEdit(message, 'reminder', 't', tx)!;
    const twice = quickEdit(once.graph, 'reminder', 't', tx)!;
    const typeOf = (id: string) => twice.graph.nodes.find((node) => node.id === id)!.type;
    const waysFrom = (id: string) => twice.graph.edges.filter(({ source }) => source === id);
    const [later] = waysFrom(once.node!);
    expect([typeOf(later!.target), waysFrom(later!.target)[0]!.target]).toEqual(['delay', twice.node]);

    const endless = patchNode(once.graph, 'w', { data: { timeout_minutes: 0 } });
    const told = (graph: JourneyGraph) =>
      validateJourney(graph, tx, say).filter(({ message }) => /never taken/.test(message)).length;
    expect([told(once.graph), told(endless)]).toEqual([0, 1]);
  });

  test('a step that changes its kind keeps the fields that the new kind can use', () => {
    const tag = { ...graph.nodes[0]!, type: 'whatsapp_message', data: { body: 'Hi', footer: 'x' } };
    expect(changeType(tag, 'delay', tx).data).toEqual({
      amount: 5,
      unit: 'minutes',
      body: 'Hi',
      footer: 'x',
    });
    expect(changeType(tag, 'social_message', tx).data).toEqual({ body: 'Hi', buttons: [] });
    expect(defaultNodeData('notify')).toEqual({
      channel: 'email',
      destination: 'owner',
      subject: '',
      body: '',
    });
  });

  test('a button condition offers the reply buttons of the message before it', () => {
    const buttons = [
      { type: 'reply', title: 'Yes' },
      { type: 'url', title: 'Site' },
      { type: 'reply', title: 'No' },
    ];
    const asked = graphOf(
      [step('m', 'social_message', { buttons }), step('if', 'condition')],
      [edge('m', 'if'), edge('if', 'm')],
    );
    expect(upstreamButtonTitles(asked, 'if')).toEqual(['Yes', 'No']);
  });
});

test('counters come from the workflow, or from its runs if it has none', () => {
  const node = { ...graphOf([step('a', 'template')]).nodes[0]!, analytics: { entered: 9 } };
  expect(nodeStats(node, { analytics: { nodes: { a: { sent: 4, delivered: 3 } } } }, [])).toEqual({
    ...{ entered: 4, completed: 3, dropoff: 0 },
  });
  const { analytics: _, ...plain } = node;
  expect(nodeStats(plain, { analytics: {} }, [{ status: 'DELIVERED' }, { status: 'active' }])).toEqual({
    ...{ entered: 2, completed: 1, dropoff: 1 },
  });
});
