import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeDraftKeeper, type DraftPlace } from './draft-keeper.ts';

const at = (conversationId: string) => ({ agentId: 'ben', conversationId });
const settle = () => vi.advanceTimersByTimeAsync(0);

/** A draft keeper with a fake box and store. Drafts are named by their conversation. */
function composer(stored: Record<string, string> = {}) {
  const store = { failing: false, persistent: true };
  const box = { text: '' };
  const leaving: Record<string, string> = {};
  const warnings: string[] = [];
  const keeper = makeDraftKeeper({
    async read({ conversationId }: DraftPlace) {
      if (store.failing) throw new Error('unreadable');
      return { text: stored[conversationId] ?? '', attachments: [] };
    },
    async write({ conversationId }, { text }) {
      if (store.failing) throw new Error('disk full');
      if (text) stored[conversationId] = text;
      else delete stored[conversationId];
      return store;
    },
    async leaves(_place, id, { text }) {
      leaving[id] = text;
    },
    async hasLeft(id) {
      delete leaving[id];
    },
    show: ({ text }) => (box.text = text),
    warn: (trouble) => warnings.push(trouble),
  });
  const type = (text: string) => keeper.changed({ text: (box.text += text), attachments: [] });
  return { ...keeper, type, box, store, stored, leaving, warnings };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

test('a draft is saved after a pause or on leaving, and comes back in its own place only', async () => {
  const { enter, type, box, stored } = composer();
  enter(at('a'));
  await settle();
  type('Hello');
  await vi.advanceTimersByTimeAsync(349);
  expect(stored).toEqual({});
  await vi.advanceTimersByTimeAsync(1);
  expect(stored).toEqual({ a: 'Hello' });

  type(' there');
  enter(at('b'));
  expect([box.text, stored]).toEqual(['', { a: 'Hello there' }]);
  enter(at('a'));
  expect(box.text).toBe('Hello there');
});

test('passing through a place never deletes its draft, also when it could not be read', async () => {
  const { enter, box, store, stored } = composer({ a: 'Kept', b: 'Also kept' });
  enter(at('a'));
  store.failing = true;
  enter(at('b'));
  await settle();
  expect(box.text).toBe('');
  store.failing = false;
  enter(at('c'));
  enter(at('b'));
  await settle();
  expect([box.text, stored]).toEqual(['Also kept', { a: 'Kept', b: 'Also kept' }]);
});

test('words never take the place of a stored draft that was not read', async () => {
  const { enter, add, type, saveNow, box, store, stored } = composer({ a: 'Stored', b: 'Never opened' });
  store.failing = true;
  enter(at('a'));
  await settle();
  store.failing = false;
  type('typed');
  add(at('b'), 'A note');
  await saveNow();
  await settle();
  expect(stored).toEqual({ a: 'Stored\n\ntyped', b: 'Never opened\n\nA note' });
  expect(box.text).toBe(stored.a);
});

test.each([false, true])(
  'what is typed during the read goes behind the stored text (left: %s)',
  async (left) => {
    const { enter, type, box, stored } = composer({ a: 'Stored' });
    enter(at('a'));
    type('typed');
    if (left) enter(at('b'));
    await settle();
    expect([box.text, stored]).toEqual([left ? '' : 'Stored\n\ntyped', { a: 'Stored\n\ntyped' }]);
  },
);

test('what is typed or begun before an agent’s newest conversation is known comes along into it', async () => {
  const { enter, type, moveWithTypedText, draftOf, box, stored } = composer({ a: 'Stored' });
  enter(at(''));
  const spoken = draftOf();
  type('Quick');
  moveWithTypedText(() => enter(at('a')));
  await settle();
  expect([box.text, stored]).toEqual(['Stored\n\nQuick', { a: 'Stored\n\nQuick' }]);
  enter(at('b'));
  spoken.edit(({ text }) => ({ text: `${text}, spoken` }));
  await settle();
  expect(stored).toEqual({ a: 'Stored\n\nQuick, spoken' });
  enter(at(''));
  expect(box.text).toBe('');
});

test('what is typed while a conversation is being continued or archived moves to the one that opens instead', async () => {
  const { enter, type, moveWithTypedText, draftOf, renamed, box, stored } = composer({ a: 'Stored' });
  enter(at(''));
  const begun = draftOf();
  enter(at('a'));
  await settle();
  expect(moveWithTypedText(() => (enter(at('b')), 'opened'))).toBe('opened');
  expect(box.text).toBe('');
  type('Typed');
  moveWithTypedText(() => enter(at('c')));
  void renamed({ agentId: 'ben', from: '', to: 'd' });
  begun.edit(() => ({ text: 'Begun earlier' }));
  await settle();
  expect([box.text, stored]).toEqual(['Typed', { a: 'Stored', c: 'Typed', d: 'Begun earlier' }]);
});

test('an agent leads back to the new conversation that was begun with it, until another was opened last', async () => {
  const { enter, type, hasBegunNew } = composer({ '': 'Of last week' });
  enter(at(''));
  await settle();
  expect(hasBegunNew()).toBe(false);
  type(', and more');
  expect(hasBegunNew()).toBe(true);
  enter({ agentId: 'iris', conversationId: '' });
  enter(at(''));
  expect(hasBegunNew()).toBe(true);
  enter(at('a'));
  enter({ agentId: 'iris', conversationId: '' });
  enter(at(''));
  expect(hasBegunNew()).toBe(false);
});

test('a message is stored until it is delivered; what was typed since follows its conversation', async () => {
  const { enter, type, take, renamed, box, stored, leaving } = composer();
  enter(at(''));
  await settle();
  type('First');
  void renamed({ agentId: 'ben', from: '', to: 'begun:1' });
  const message = take('m1');
  await settle();
  expect([box.text, stored, leaving]).toEqual(['', {}, { m1: 'First' }]);

  type('Second');
  enter(at(''));
  expect(box.text).toBe('');
  type('Of another one');
  void renamed({ agentId: 'ben', from: 'begun:1', to: 'a' });
  message.delivered();
  await settle();
  await vi.advanceTimersByTimeAsync(350);
  expect([stored, leaving]).toEqual([{ '': 'Of another one', a: 'Second' }, {}]);
  expect(box.text).toBe('Of another one');
});

test('a message that failed comes back where it was written, before what was typed since', async () => {
  const { enter, type, take, box, stored } = composer();
  enter(at('a'));
  type('First');
  const leaving = take('m1');
  type('Second');
  enter(at('b'));
  leaving.giveBack();
  await settle();
  expect([box.text, stored]).toEqual(['', { a: 'First\n\nSecond' }]);
});

test('a message that came back keeps its id for as long as anything of it is there', async () => {
  const { enter, type, take, changed, idAt } = composer();
  enter(at('a'));
  type('Yes');
  take('m1').giveBack();
  changed({ text: 'Yes, please', attachments: [] });
  expect(idAt(at('a'))).toBe('m1');
  changed({ text: '', attachments: [] });
  changed({ text: 'Yes', attachments: [] });
  expect(idAt(at('a'))).not.toBe('m1');
});

test('what takes a while goes to the draft in which it was begun, whatever its conversation is called by then', async () => {
  const { enter, type, draftOf, renamed, hasBegunNew, stored } = composer();
  enter(at(''));
  await settle();
  const add =
    (words: string, draft = draftOf()) =>
    () =>
      draft.edit(({ text }) => ({ text: `${text}${words}` }));
  const [first, second] = [add('Spoken'), add(' and more')];
  enter({ agentId: 'iris', conversationId: '' });
  first();
  enter(at(''));
  expect(hasBegunNew()).toBe(true);
  type(', typed');
  void renamed({ agentId: 'ben', from: '', to: 'begun:1' });
  enter(at(''));
  void renamed({ agentId: 'ben', from: 'begun:1', to: 'a' });
  second();
  await settle();
  expect(stored).toEqual({ a: 'Spoken, typed and more' });
});

test('the owner hears once that a draft is not on disk, and of every save that failed', async () => {
  const { enter, type, saveNow, store, stored, warnings } = composer();
  store.persistent = false;
  enter(at('a'));
  for (const failing of [false, false, true]) {
    store.failing = failing;
    type('x');
    await saveNow();
  }
  expect(warnings).toEqual(['draft_session_only', 'draft_save_failed']);

  store.failing = false;
  enter(at('b'));
  expect(stored).toEqual({ a: 'xxx' });
});

test('a second box shows and saves the draft of its own conversation, and never that of the open one', async () => {
  const { enter, type, secondBox, box, stored } = composer({ b: 'Kept' });
  let beside = '';
  enter(at('a'));
  const second = secondBox(at('b'), (text) => (beside = text));
  await settle();
  expect([box.text, beside]).toEqual(['', 'Kept']);
  type('Here');
  second.changed('Kept and more');
  await vi.advanceTimersByTimeAsync(350);
  expect(stored).toEqual({ a: 'Here', b: 'Kept and more' });

  const leaving = second.take('m1');
  second.changed('Later');
  second.leave();
  leaving.giveBack();
  expect([box.text, beside, stored.b]).toEqual(['Here', '', 'Kept and more\n\nLater']);
});
