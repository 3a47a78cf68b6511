import { expect, test } from 'vitest';
import { lifeOf } from '../host/life.ts';
import { heldIdeas, PAGE } from './held-ideas.ts';
import { readIdea, shortConcept, type AppIdea } from './ideas.ts';

const ideas = (count: number, id = '') => Array.from({ length: count }, () => readIdea({ id }, 'en'));

/** Every request waits until the test answers it. */
function stage() {
  const asked: { what: string; answer(page: AppIdea[]): void; fail(): void }[] = [];
  const ask = (what: string) => new Promise<AppIdea[]>((answer, fail) => asked.push({ what, answer, fail }));
  const source = { page: (offset: number, category = 'all') => ask(`${category} ${offset}`) };
  const held = heldIdeas(source, lifeOf(new AbortController().signal).newest(), () => {});
  /** Answers the newest request with `page`, or lets the request fail if there is no page. */
  async function settle(work: Promise<unknown>, page?: AppIdea[]) {
    if (page) asked.at(-1)!.answer(page);
    else asked.at(-1)!.fail();
    await work;
    return asked.at(-1)!.what;
  }
  return { held, asked, settle, state: held.state };
}

test('the next page follows the library’s ideas without counting generated ones, until a page isn’t full', async () => {
  const { held, asked, settle, state } = stage();
  await settle(held.start(undefined), ideas(PAGE));
  held.take(ideas(10, 'made'));
  expect(await settle(Promise.all([held.more(), held.more()]), [])).toBe('all 60');
  await held.more();
  expect(asked).toHaveLength(2);
  expect(state).toMatchObject({ hasMore: false, ideas: { 0: { id: 'made' }, length: 70 } });
});

test('a failed refresh keeps the ideas and their place; a failed change of filter keeps none', async () => {
  const { held, settle, state } = stage();
  await settle(held.start(undefined), ideas(PAGE));
  await settle(held.start(undefined));
  expect(state).toMatchObject({ trouble: { key: 'load_failed' }, ideas: { length: PAGE } });
  expect(await settle(held.more(), ideas(PAGE))).toBe('all 60');
  await settle(held.start('food'));
  expect(state.ideas).toEqual([]);
  expect(await settle(held.more(), ideas(3))).toBe('food 0');
});

test('after a failure scrolling asks for nothing and the text stays; “Try again” goes on where it failed', async () => {
  const { held, asked, settle, state } = stage();
  await settle(held.start('food'));
  await held.moreByScrolling();
  expect(asked).toHaveLength(1);
  expect(state.trouble).toMatchObject({ key: 'load_failed' });
  expect(await settle(held.retry(), ideas(PAGE))).toBe('food 0');

  held.fail(new Error('No ideas'));
  expect(await settle(held.moreByScrolling(), ideas(PAGE))).toBe('food 60');
  expect(state.trouble).toMatchObject({ key: 'generate_failed' });
  await settle(held.moreByScrolling());
  expect(await settle(held.retry(), ideas(3))).toBe('food 120');
  expect(state).toMatchObject({ trouble: undefined, ideas: { length: 2 * PAGE + 3 } });
});

test('a late page of the previous filter is dropped, and ideas generated during loading are kept', async () => {
  const { held, asked, state } = stage();
  const loads = [held.start('food'), held.start('legal')];
  held.take(ideas(1, 'made'));
  asked[1]!.answer(ideas(1, 'legal'));
  asked[0]!.answer(ideas(1, 'food'));
  await Promise.all(loads);
  expect(state.ideas.map(({ id }) => id)).toEqual(['made', 'legal']);
});

test('generated ideas stay through a look at another category', async () => {
  const { held, settle, state } = stage();
  await settle(held.start(undefined), ideas(1));
  held.take(ideas(2, 'made'));
  await settle(held.start('food'), ideas(1, 'food'));
  expect(state.ideas.map(({ id }) => id)).toEqual(['food']);
  await settle(held.start(undefined), ideas(1));
  expect(state.ideas.map(({ id }) => id)).toEqual(['made', 'made', '']);
});

test('only Hebrew prefers the Hebrew title, an unknown category is the first, and a long concept is cut', () => {
  const both = { title: 'תורים', title_en: 'Queues', category: 'constructor' };
  expect([readIdea(both, 'he'), readIdea(both, 'ar'), readIdea({ title: 'תורים' }, 'en')]).toMatchObject([
    { title: 'תורים', category: 'saas' },
    { title: 'Queues' },
    { title: 'תורים' },
  ]);
  const start = 'a'.repeat(159);
  const cut = (end: string) => shortConcept(readIdea({ idea: start + end }, 'en')).slice(159);
  expect(['b', 'bc', '🚀'].map(cut)).toEqual(['b', 'b…', '…']);
});
