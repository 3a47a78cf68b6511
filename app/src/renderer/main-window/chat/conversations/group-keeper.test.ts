import { expect, test } from 'vitest';
import type { ConversationGroup } from '../../../../shared/records/agent.ts';
import { makeGroupKeeper } from './group-keeper.ts';

const group = (name: string) => ({ id: name, name });
const names = (groups: ConversationGroup[]) => groups.map(({ name }) => name).join(' ');

function practice() {
  const platform = { groups: [group('old')], readable: true, refuses: '' };
  const written: string[] = [];
  const refusals: unknown[] = [];
  const keeper = makeGroupKeeper({
    async read() {
      if (!platform.readable) throw new Error('away');
      return { groups: platform.groups };
    },
    async write(groups) {
      written.push(names(groups));
      if (groups.some(({ name }) => name === platform.refuses)) throw new Error('refused');
      return { groups: (platform.groups = groups) };
    },
    onChanged() {},
    onRefused: (failure) => void refusals.push(failure),
  });
  const add = (name: string) => keeper.change((groups) => [...groups, group(name)]);
  return { platform, keeper, add, written, refusals };
}

test('a change waits for a good reading and is then applied to what was read', async () => {
  const { platform, keeper, add, written } = practice();
  platform.readable = false;
  await add('new');
  expect([names(keeper.shown()), written]).toEqual(['new', []]);
  platform.readable = true;
  await keeper.sync();
  expect([names(keeper.shown()), written]).toEqual(['old new', ['old new']]);

  platform.groups = [group('made-elsewhere')];
  await add('later');
  expect(names(platform.groups)).toBe('made-elsewhere later');
});

test('of two quick changes only the refused one goes back', async () => {
  const { platform, keeper, add, written, refusals } = practice();
  platform.refuses = 'first';
  await Promise.all([add('first'), add('second')]);
  expect(written).toEqual(['old first', 'old second']);
  expect([names(keeper.shown()), refusals.length]).toEqual(['old second', 1]);
});
