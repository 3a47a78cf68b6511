import { expect, test } from 'vitest';
import { readingsOf } from './readings.ts';
import { wordTable } from './word-table.ts';

test('a text is known in each language that is loaded, also with a name in it', async () => {
  const hebrew = { edit: 'עריכת {name}', subject: 'נושא', topic: 'נושא' };
  const table = wordTable({ edit: 'Edit {name}', subject: 'Subject', topic: 'Topic' }, async () => ({
    default: hebrew,
  }));
  expect([...readingsOf('Subject')]).toEqual([]);
  await table.load('he');
  expect([...readingsOf('Subject')]).toEqual(['Subject', 'נושא']);
  expect([...readingsOf('נושא')]).toEqual(['Subject', 'נושא', 'Topic']);
  expect([...readingsOf('עריכת Clara')]).toEqual(['Edit Clara', 'עריכת Clara']);
  expect([...readingsOf('Clara')]).toEqual([]);
});
