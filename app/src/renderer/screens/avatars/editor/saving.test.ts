import { expect, test, vi } from 'vitest';
import type { Avatar, Config } from '../records.ts';
import { openedAvatar } from './open-avatar.ts';
import { avatarSaving } from './saving.ts';

const opened = (row?: Avatar) =>
  openedAvatar((_, id = '') => ({ id, isRecord: !!id, name: () => 'Avatars' }), row);

const settleWrite = vi.fn(async () => {});
vi.stubGlobal('qv2', { settleWrite });

/** A stand-in for the platform, with avatars. `next` is the outcome of the next write. */
function shelf(...stored: Avatar[]) {
  let next: 'answered' | 'lost' | 'stale' = 'answered';
  const write = async (avatar: Avatar) => {
    const outcome = next;
    next = 'answered';
    if (outcome === 'stale') throw Object.assign(new Error('stale_revision'), { status: 409 });
    stored = [avatar, ...stored.filter(({ id }) => id !== avatar.id)];
    if (outcome === 'lost') throw new Error('no answer');
    return avatar;
  };
  const memory = { avatars: [...stored] };
  const routes = {
    create: vi.fn((config: Config) => write({ ...opened().avatar, id: `a${stored.length + 1}`, config })),
    save: vi.fn((id: string, config: Config, revision: number) =>
      write({ ...opened().avatar, id, config, revision: revision + 1 }),
    ),
  };
  const saving = avatarSaving({
    memory,
    routes,
    reload: async () => void (memory.avatars = [...stored]),
    whenFresh: async () => {},
    rowOf: (id) => memory.avatars.find((one) => one.id === id),
    putFirst: vi.fn(),
  });
  return { ...saving, routes, ends: (outcome: typeof next) => (next = outcome) };
}
const named = (name: string, row?: Avatar) => {
  const of = opened(row);
  of.avatar = { ...of.avatar, config: { ...of.avatar.config, name } };
  return of;
};

test('an avatar whose first save had no answer is made once, also when it was changed since', async () => {
  const { persist, routes, ends } = shelf();
  const of = named('Maya');
  ends('lost');
  await expect(persist(of)).rejects.toThrow('no answer');
  of.avatar = { ...of.avatar, config: { ...of.avatar.config, name: 'Maya 2' } };
  await persist(of);
  expect([routes.create.mock.calls.length, routes.save.mock.calls.length]).toEqual([1, 1]);
  expect(of.avatar).toMatchObject({ id: 'a1', config: { name: 'Maya 2' } });
  expect(settleWrite).toHaveBeenCalledWith('/api/avatars');
});

test('a version from elsewhere is never saved over, but one of ours whose answer was lost counts', async () => {
  const theirs = { ...opened().avatar, id: 'a1', revision: 4, config: { name: 'Theirs' } };
  const { persist, routes, ends } = shelf(theirs);
  const of = named('Mine', { ...theirs, revision: 3, config: { name: 'Before' } });
  ends('stale');
  await expect(persist(of)).rejects.toThrow('stale_revision');
  expect(of.newer).toMatchObject({ revision: 4 });
  await expect(persist(of)).rejects.toThrow('stale_revision');
  expect(routes.save).toHaveBeenCalledTimes(1);

  const again = named('Theirs', { ...theirs, revision: 3 });
  ends('stale');
  expect(await persist(again)).toMatchObject({ revision: 4 });
});

test('changes from elsewhere are merged into the draft, and shown to the owner before publishing', async () => {
  const before = { ...opened().avatar, id: 'a1', revision: 3, config: { name: 'Maya', greeting: 'Hi' } };
  const { persist, routes, ends } = shelf({
    ...before,
    revision: 4,
    config: { name: 'Maya', greeting: 'Hello' },
  });
  const of = named('Maya 2', before);
  ends('stale');
  await expect(persist(of, { isPublishing: true })).rejects.toThrow('stale_revision');
  expect([of.newer, of.avatar.config]).toEqual([undefined, { name: 'Maya 2', greeting: 'Hello' }]);
  await persist(of, { isPublishing: true });
  expect(routes.save.mock.calls.at(-1)).toEqual(['a1', { name: 'Maya 2', greeting: 'Hello' }, 4]);

  const unchanged = opened(before);
  ends('stale');
  await persist(unchanged);
  expect([unchanged.newer, unchanged.avatar.config.greeting]).toEqual([undefined, 'Hello']);
});

test('what is changed while it is saved stays, and stays unsaved', async () => {
  const { persist } = shelf();
  const of = named('Maya');
  const saved = persist(of);
  of.avatar = { ...of.avatar, config: { ...of.avatar.config, greeting: 'Hi' } };
  await saved;
  expect([of.avatar.config.greeting, of.saved.greeting]).toEqual(['Hi', opened().saved.greeting]);
});

test('blank lines never turn a restriction into "every website"', async () => {
  const { persist, routes } = shelf();
  const of = named('Maya');
  of.avatar = { ...of.avatar, config: { ...of.avatar.config, allowed_origins: [' '] } };
  await expect(persist(of)).rejects.toThrow('origins_required');
  expect(routes.create).not.toHaveBeenCalled();
});
