// What all conversations of the build room share.
import type { MakingContext } from '../kits/making/index.ts';
import type { drafts } from './conversation/drafts.ts';
import type { LibraryStore } from './library/store.ts';
import type { ResultReader } from './model/result.ts';
import type { Access, RoomRoutes, Summary } from './routes.ts';

export interface Room extends Access {
  ctx: MakingContext;
  routes: RoomRoutes;
  results: ResultReader;
  library: LibraryStore;
  drafts: ReturnType<typeof drafts>;
  /** Every conversation of the account, the open one first. */
  history: Summary[];
  /** The id of the builder (the build room's agent), known once a conversation was read. */
  agentId: string;
}

export function putFirst(room: Room, summary: Summary) {
  const known = room.history.find(({ id }) => id === summary.id);
  const title = summary.title || known?.title || '';
  room.history = [{ ...summary, title }, ...room.history.filter((one) => one !== known)];
}
