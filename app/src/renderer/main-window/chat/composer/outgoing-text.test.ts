import { expect, test } from 'vitest';
import { composeOutgoing, outgoingImageRefs, type Attachment } from './outgoing-text.ts';

const attachments: Attachment[] = [
  { kind: 'image', filename: 'cake.png', status: 'ready', text: 'A cake', imageRef: 'ref-cake' },
  { kind: 'image', filename: 'blank.png', status: 'ready', text: '', imageRef: 'ref-blank' },
  { kind: 'image', filename: 'slow.png', status: 'loading', text: 'Not yet', imageRef: 'ref-slow' },
  { kind: 'file', filename: 'prices.csv', status: 'ready', text: 'rye,4', imageRef: 'ref-prices' },
];
const blocks =
  '📷 Attached image ("cake.png") - auto description:\nA cake\n\n📄 Attached file ("prices.csv") - the content:\nrye,4';

test('only attachments that are ready and have a text go with the message', () => {
  expect(composeOutgoing({ text: ' Look \n', attachments })).toBe(`Look\n\n${blocks}`);
  expect(composeOutgoing({ text: ' ', attachments })).toBe(blocks);
  expect(outgoingImageRefs({ text: '', attachments })).toEqual(['ref-cake']);
});
