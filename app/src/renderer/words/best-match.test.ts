import { expect, test } from 'vitest';
import { bestMatchFirst } from './best-match.ts';

const groups = [
  { rows: ['Webhooks', 'Ecosystems'] },
  { rows: ['Your systems', 'System log', 'Sýstems'] },
  { rows: [] },
];
const found = (text: string) =>
  bestMatchFirst(groups, text, (name: string) => name).flatMap(({ rows }) => rows);

test('what was typed as a name comes first with its group, then what begins so, then other names', () => {
  expect(found(' systems ')).toEqual(['Sýstems', 'Your systems', 'System log', 'Ecosystems', 'Webhooks']);
  expect(found('YOUR')).toEqual(['Your systems', 'System log', 'Sýstems', 'Webhooks', 'Ecosystems']);
  expect(found('')).toEqual(groups.flatMap(({ rows }) => rows));
});
