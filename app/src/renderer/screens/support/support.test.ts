import { expect, test } from 'vitest';
import { sizeWords, whyRefused } from './pictures.ts';
import { readAttachments, summaryOf } from './tickets.ts';

test.each([
  ['a picture by its ending', { name: 'Shop.JPG', type: '', size: 5_242_880 }, ''],
  ['a text', { name: 'notes.txt', type: 'text/plain', size: 9 }, 'Only image files can be attached here.'],
  [
    'a byte too many',
    { name: 'a.png', type: 'image/png', size: 5_242_881 },
    '“a.png” is larger than 5 MB. Choose a smaller image.',
  ],
])('%s', (_case, file, why) => {
  expect(whyRefused(file)).toBe(why);
});

test('sizes and messages read at a glance', () => {
  expect([1023, 1536, 5_242_880].map(sizeWords)).toEqual(['1023 B', '1.5 KB', '5.0 MB']);
  expect(summaryOf('[priority: HIGH]  A wall chart ')).toBe('A wall chart');
  expect(summaryOf('x'.repeat(121))).toBe(`${'x'.repeat(120)}…`);
});

test('a stored picture is only what stands in its own address', () => {
  const good = { name: 'a.png', data_url: 'data:image/png;base64,AAAA' };
  const bad = ['https://elsewhere.example/a.png', 'data:text/html;base64,AAAA', 'javascript:alert(1)'];
  const stored = [good, ...bad.map((data_url) => ({ name: 'b', data_url }))];
  expect(readAttachments(stored)).toEqual([good]);
  expect(readAttachments(JSON.stringify(stored))).toEqual([good]);
  expect(readAttachments('{broken')).toEqual([]);
});
