import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { moveAgent, SIDE_PINNED, type SidebarLayout } from '../../../../../shared/records/sidebar-layout.ts';
import { keepLayout } from './layout-saving.ts';

const arranged = {
  sections: [{ id: 'sec_a', name: 'Office' }],
  pinned: ['ben'],
  aliases: { ben: 'Books' },
  mood: 1,
};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A layout keeper whose reads and saves wait until the test answers them. */
function open() {
  type Waiting = {
    sent?: SidebarLayout;
    answer(layout?: unknown): Promise<unknown>;
    refuse(): Promise<unknown>;
  };
  const reads: Waiting[] = [];
  const saves: Waiting[] = [];
  const call = (all: Waiting[], sent?: SidebarLayout) =>
    new Promise<{ layout?: unknown }>((resolve, reject) => {
      all.push({
        sent,
        answer: (layout = sent) => (resolve({ layout }), pass(0)),
        refuse: () => (reject(new Error('503')), pass(0)),
      });
    });
  const onNotSaved = vi.fn();
  const keeper = keepLayout({
    read: () => call(reads),
    save: (sent) => call(saves, sent),
    onChange() {},
    onNotSaved,
  });
  return {
    ...keeper,
    reads,
    saves,
    onNotSaved,
    pin: (id: string) => keeper.change((layout) => moveAgent(layout, id, SIDE_PINNED)),
    refresh: (layout: unknown) => (void keeper.load(), reads.at(-1)!.answer(layout)),
    /** Answers the read that comes before a save. */
    finds: (layout: unknown) => reads.at(-1)!.answer(layout),
  };
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('nothing is saved before a copy was read; the change is then made to that copy', async () => {
  const keeper = open();
  void keeper.load();
  keeper.pin('iris');
  await pass(350);
  for (const read of keeper.reads) await read.refuse();
  expect(keeper.saves).toEqual([]);
  expect(keeper.layout().pinned).toEqual(['iris']);
  expect(keeper.onNotSaved).toHaveBeenCalledOnce();

  await keeper.refresh(arranged);
  expect(keeper.saves.map(({ sent }) => sent)).toMatchObject([{ ...arranged, pinned: ['ben', 'iris'] }]);
});

test('a burst is one save, and the next one waits for its answer, which is then out of date', async () => {
  const keeper = open();
  await keeper.refresh(arranged);
  keeper.pin('iris');
  await pass(200);
  keeper.pin('omar');
  await pass(349);
  expect(keeper.saves).toHaveLength(0);
  await pass(1);
  await keeper.finds({ ...arranged, pinned: ['ben', 'tom'] }); // "tom" was pinned on another device
  keeper.pin('clara');
  await pass(1000);
  expect(keeper.saves.map(({ sent }) => sent?.pinned)).toEqual([['ben', 'tom', 'iris', 'omar']]);

  await keeper.saves[0]!.answer();
  await keeper.finds(keeper.saves[0]!.sent);
  expect(keeper.saves[1]?.sent?.pinned).toEqual(['ben', 'tom', 'iris', 'omar', 'clara']);
  await keeper.saves[1]!.answer({ pinned: ['clara'] });
  expect(keeper.layout().pinned).toEqual(['clara']);
});

test('a reading that began before a save had ended never undoes it', async () => {
  const keeper = open();
  await keeper.refresh(arranged);
  keeper.pin('iris');
  await keeper.refresh(arranged);
  await pass(350);
  await keeper.finds(arranged);
  await keeper.refresh(arranged);
  void keeper.load();
  await keeper.saves[0]!.answer();
  await keeper.reads.at(-1)!.answer(arranged);
  expect(keeper.layout().pinned).toEqual(['ben', 'iris']);
});

test('a refused save is told and stays on screen until the next reading', async () => {
  const keeper = open();
  await keeper.refresh(arranged);
  keeper.pin('iris');
  void keeper.saveNow();
  await keeper.finds(arranged);
  await keeper.saves[0]!.refuse();
  expect(keeper.onNotSaved).toHaveBeenCalledOnce();
  expect(keeper.layout().pinned).toEqual(['ben', 'iris']);

  await keeper.refresh(arranged);
  await pass(1000);
  expect(keeper.layout().pinned).toEqual(['ben']);
  expect(keeper.saves).toHaveLength(1);
});
