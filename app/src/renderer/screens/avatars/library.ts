// What this screen knows while the window lasts: the list of avatars, and the one that is open.
// It outlives the screen, so that nothing the owner has begun is lost by looking elsewhere. None of it reaches the disk.
import type { MakingContext } from '../kits/making/index.ts';
import type { OpenAvatar } from './editor/open-avatar.ts';
import { readMinutes, type Balance } from './minutes/balance.ts';
import type { Avatar, AvatarList } from './records.ts';
import { avatarRoutes } from './routes.ts';
import { codeOf } from './words.ts';

interface Memory extends AvatarList {
  /** False until the first list has come. */
  isKnown: boolean;
  isDenied: boolean;
  /** Of the last list. */
  failure?: unknown;
  balance?: Balance;
  /** In the editor. */
  open?: OpenAvatar;
  query: string;
  /** How many lists were asked for; only the newest counts. */
  reads: number;
  /** The mounted screen's. */
  paint(): void;
}

export type Library = ReturnType<typeof openLibrary>;

export function openLibrary(ctx: MakingContext, paint: () => void) {
  const routes = avatarRoutes(ctx);
  const memory: Memory = ctx.cached<Memory>('memory') ?? {
    avatars: [],
    isConnected: false,
    isManaged: false,
    hasRivedo: false,
    isKnown: false,
    isDenied: false,
    query: '',
    reads: 0,
    paint,
  };
  memory.paint = paint;
  ctx.keep('memory', memory);
  /** Called with the list when it has come, before anything is painted. */
  const followers: ((avatars: Avatar[]) => void)[] = [];
  let reading: Promise<void> | undefined;
  let hasFresh = false;

  async function read() {
    const own = ++memory.reads;
    const isWanted = () => own === memory.reads; // also after the leave: a save may wait for it
    try {
      const list = await routes.list();
      if (!isWanted()) return;
      Object.assign(memory, list, { isKnown: true, isDenied: false, failure: undefined });
      hasFresh = true;
      for (const follow of followers) follow(list.avatars);
      if (list.isManaged) void readMinutesLeft();
    } catch (failure) {
      if (isWanted())
        Object.assign(memory, { isDenied: codeOf(failure) === 'avatar_access_denied', failure });
      throw failure;
    }
  }

  /** Fails when the list does. */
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
      // the chip keeps what it said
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
    /** What is remembered is for looking: whatever saves waits for the platform's own list. */
    async whenFresh() {
      while (!hasFresh) await (reading ?? reload());
    },
    rowOf: (id: string) => memory.avatars.find((avatar) => avatar.id === id),
    /** An avatar as the platform has just saved it stands first. */
    put(avatar: Avatar) {
      memory.avatars = [avatar, ...memory.avatars.filter(({ id }) => id !== avatar.id)];
    },
  };
}
