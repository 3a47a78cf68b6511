import { expect, test } from 'vitest';
import { nodesOf } from './map-nodes.ts';
import { readSystem } from './system.ts';

const system = (more: object) => readSystem({ id: 's1', name: 'Cake orders', ...more })!;
const told = (more: object, works: object = {}) =>
  Object.values(nodesOf(system(more), (part) => Object(works)[part?.kind ?? ''] ?? []))
    .flat()
    .map(({ of, line, state, product }) => [of, state, line, product?.type]);

test('parts that are being built show on the map, and so does their failure', () => {
  const parts = ['social', 'video', 'image', 'mail', 'phone'].map((kind) => ({
    kind,
    status: kind === 'phone' ? 'failed' : 'running',
  }));
  expect(told({ parts })).toEqual([
    ['posts', 'working', 'In progress…', undefined],
    ['film', 'working', 'In progress…', undefined],
    ['page', 'working', 'In progress…', undefined],
    ['people', 'working', 'Everyone who filled in the page', undefined],
    ['mail', 'working', 'In progress…', undefined],
    ['whatsapp', 'failed', 'Didn’t work', undefined],
    ['phone', 'failed', 'Didn’t work', undefined],
  ]);
});

test('finished parts open in the large view, and say what they do', () => {
  const made = {
    parts: [{ kind: 'video', status: 'completed' }],
    posts: [{ caption: 'Cake!' }],
    site: { url: 'https://cakes.test/', entity: 'lead' },
    mail: { subject: 'Welcome {{name}}!' },
    whatsapp: { state: 'ready' },
    phone: { state: 'ready', may_call: false },
  };
  expect(
    told(made, {
      video: [
        { url: '/a.png', type: 'image' },
        { url: '/a.mp4', type: 'video' },
      ],
    }),
  ).toEqual([
    ['posts', 'done', 'Ready: 1', 'posts'],
    ['film', 'done', '', 'video'],
    ['page', 'done', 'cakes.test', 'page'],
    ['people', 'done', 'Everyone who filled in the page', undefined],
    ['mail', 'done', 'Welcome!', undefined],
    ['whatsapp', 'done', 'Writes to new customers', undefined],
    ['phone', 'waiting', 'Allow calls first.', undefined],
  ]);
});
