import { expect, test } from 'vitest';
import { inputsOf, recipeOf } from './skill-rules.ts';

test('a recipe counts every step with a tool, and names only what the owner can read', () => {
  const tool_labels = { send: 'Send an email', raw: 'crm:leads.add', plain: 'A tool', find: 'search' };
  const tools = ['send', 'send', 'raw', 'plain', 'unlabeled', 'constructor', undefined, 'find'];
  const skill = { id: 'one', recipe: tools.map((tool) => ({ tool })) };
  expect(recipeOf(skill, { tool_labels, generic_label: 'A tool' })).toEqual({
    steps: 7,
    names: ['Send an email', 'search'],
  });
});

test('typed inputs keep the descriptions of the names that stay', () => {
  expect(
    inputsOf(' a, ,b ,a', [
      { name: 'b', description: 'Who' },
      { name: 'gone', description: 'What' },
    ]),
  ).toEqual([
    { name: 'a', description: '' },
    { name: 'b', description: 'Who' },
    { name: 'a', description: '' },
  ]);
});
