import { expect, test } from 'vitest';
import { splitAttachments } from './attachments.ts';

const file = '📄 Attached file ("a (1).txt") - the content:\none\n\ntwo';
const image = '📷 Attached image ("b.png") - auto description:\nA cake';
const files = [
  { kind: 'file', name: 'a (1).txt', text: 'one\n\ntwo' },
  { kind: 'image', name: 'b.png', text: 'A cake' },
];

test.each([
  [`Look\n\nat these\n\n${file}\n\n${image}`, { text: 'Look\n\nat these', files }],
  [`${file}\n\n${image}`, { text: '', files }],
  [`I wrote ${image}`, { text: `I wrote ${image}`, files: [] }],
  ['Look\n\n📄 Attached file ("no end', { text: 'Look', files: [] }],
])('%j', (content, split) => expect(splitAttachments(content)).toEqual(split));
