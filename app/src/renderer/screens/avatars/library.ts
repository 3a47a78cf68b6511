// What this screen remembers while the window is open: the list of avatars, and the avatar in the editor. The memory
// outlives the screen, so that the owner loses nothing by looking elsewhere. It is never written to disk.
import { readsInOrder } from '../../../shared/late-answers.ts';
import type { MakingContext } from '../kits/making/index.ts';
import type { OpenAvatar } from './editor/open-avatar.ts';
import { readMinutes, type Balance } from './minutes/balance.ts';
import type { Avatar, AvatarList } from './records.ts';
import { avatarRoutes } from './routes.ts';
import { codeOf } from './words.ts';

interface Memory extends AvatarList {
  /** False until the list of avatars was read for the first time. */
  isKnown: boolean;
  isDenied: boolean;
  /** Why the list couldn't be read the last time. */
  failure?: unknown;
  balance?: Balance;
  /** The avatar in the editor. */
  open?: OpenAvatar;
  query: string;
  beginRead: ReturnType<typeof readsInOrder>;
  /** How often this window has saved an avatar. A list that was requested before the last save is read again. */
  saves: number;
  /** Paints the mounted screen. */
  paint(): void;
}

export type Library = ReturnType<typeof openLibrary>;

export function openLibrary(ctx: MakingContext, paint: () => void) {
  const routes = avatarRoutes(ctx);
  const memory: Memory = ctx.kept<Memory>('memory') ?? {
    avatars: [],
    isConnected: false,
    isManaged: false,
    hasRivedo: false,
    isKnown: false,
    isDenied: false,
    query: '',
    beginRead: readsInOrder(),
    saves: 0,
    paint,
  };
  memory.paint = paint;
  ctx.keep('memory', memory);
  /** Called with the avatars each time they were read, before anything is painted. */
  const followers: ((avatars: Avatar[]) => void)[] = [];
  let reading: Promise<void> | undefined;
  let hasFresh = false;

  async function read(): Promise<void> {
    const { beginRead, saves } = memory;
    const isWanted = beginRead(); // also after the owner has left the screen: a save may be waiting for the answer
    try {
      const list = await routes.list();
      if (!isWanted()) return;
      if (saves !== memory.saves) return await read(); // this list may be older than what was saved meanwhile
      Object.assign(memory, list, { isKnown: true, isDenied: false, failure: undefined });
      hasFresh = true;
      for (const follow of followers) follow(list.avatars);
      if (list.isManaged) void readMinutesLeft();
    } catch (failure) {
      if (!isWanted({ shows: false })) return;
      Object.assign(memory, { isDenied: codeOf(failure) === 'avatar_access_denied', failure });
      throw failure;
    }
  }

  /** Reads the list of avatars again. Rejects if that fails. */
  function reload(): Promise<void> {
    const own = (reading = read().finally(() => {
      if (reading === own) reading = undefined;
      memory.paint();
    }));
    return own;
  }

  async function readMinutesLeft() {
    try {
      memory.balance = readMinutes(await routes.minutes()).balance;
      memory.paint();
    } catch {
      // if this fails, the last known balance stays
    }
  }

  return {
    ctx,
    routes,
    memory,
    reload,
    readMinutesLeft,
    isReading: () => !!reading,
    onList: (follow: (avatars: Avatar[]) => void) => void followers.push(follow),
    /**
     * Call this before a save. Waits until the avatars were read since the screen was opened: those remembered from
     * before may be outdated.
     */
    async whenFresh() {
      while (!hasFresh) await (reading ?? reload());
    },
    rowOf: (id: string) => memory.avatars.find((avatar) => avatar.id === id),
    /** Puts an avatar that was just saved at the head of the list. */
    putFirst(avatar: Avatar) {
      memory.saves++;
      memory.avatars = [avatar, ...memory.avatars.filter(({ id }) => id !== avatar.id)];
    },
  };
}
