import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { messageSignature, olderThanList, unstoredReplies, withoutSupersededNotes } from './patch-rule.ts';

const owner = (content: string): ChatMessage => ({ id: content, role: 'user', content });
const answer = (content: string): ChatMessage => ({ id: content, role: 'assistant', content });
const note = (content: string): ChatMessage => ({ ...answer(content), metadata: { not_completion: true } });

test('a note goes once an answer stands after it', () => {
  const left = (...list: ChatMessage[]) => withoutSupersededNotes(list).map(({ id }) => id);
  expect(left(owner('a'), note('b'), answer('c'), note('d'))).toEqual(['a', 'c', 'd']);
  expect(left(note('a'), owner('b'))).toEqual(['a', 'b']);
});

test('a row is built again for what it shows, and for nothing else', () => {
  const isRebuilt = (change: Partial<ChatMessage>) =>
    messageSignature({ ...answer('a'), ...change }) !== messageSignature(answer('a'));
  expect(isRebuilt({ content: 'b' })).toBe(true);
  expect(isRebuilt({ delivery_acceptance: { state: 'accepted' } })).toBe(true);
  expect(isRebuilt({ metadata: { images: ['/api/uploads/a.png'] } })).toBe(true);
  expect(isRebuilt({ metadata: { next_step: { recap: 'Done' } } })).toBe(false);
});

test('rows above the list stay, unless a gap may lie between them and it', () => {
  expect(olderThanList(['1', '2', '3'], [{ ...owner('a'), id: 3 }, answer('4')])).toBe(2);
  expect(olderThanList(['1', '2'], [owner('8'), answer('9')])).toBe(0);
});

test('streamed replies are kept when the platform stored neither them nor their words', () => {
  const streamed = ['**Looking** it\nup', 'Halfway', ' ', 'The answer'].map((text) => ({ text }));
  const kept = (...list: ChatMessage[]) => unstoredReplies(streamed, list).replies.map(({ text }) => text);
  expect(kept(answer('**Looking** it up'), answer('The answer, reworded'))).toEqual(['Halfway']);
  expect(kept(answer('Halfway through the list, I stopped'), answer('The answer'))).toEqual([
    '**Looking** it\nup',
  ]);
  expect(kept(owner('Halfway'))).toEqual(['**Looking** it\nup', 'Halfway', 'The answer']);
});
