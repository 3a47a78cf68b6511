// The build room: conversations with the platform's own builder, with its work and results beside them.
import './build-room.css';
import { loadingNote } from '../../controls/load-notes.ts';
import { failNote, fill, readFailure } from '../host/index.ts';
import { screen, type MakingContext } from '../kits/making/index.ts';
import { drafts } from './conversation/drafts.ts';
import { roomFrame } from './frame.ts';
import { openLibrary } from './library/store.ts';
import { resultReader } from './model/result.ts';
import { roomRoutes, type Access } from './routes.ts';
import { t, words as ownWords } from './words.ts';

export const { words, mount } = screen({ words: ownWords, mount: openRoom });

async function openRoom(root: HTMLElement, ctx: MakingContext) {
  const routes = roomRoutes(ctx);
  ctx.setPlace(t('workroom_title'));

  async function enter() {
    fill(root, loadingNote('workroom_title'));
    let access: Access | undefined;
    try {
      access = await routes.access();
    } catch (failure) {
      const isDenied = [401, 403, 404].includes(readFailure(failure).status);
      return turnAway(t(isDenied ? 'cr_wr_denied' : 'cr_wr_unavailable'));
    }
    if (!ctx.alive) return;
    if (!access) return turnAway(t('cr_wr_denied'));
    const room = {
      ...access,
      ctx,
      routes,
      results: resultReader(new URL(ctx.absolute('/')).origin),
      library: openLibrary(access.account),
      drafts: drafts(access.account),
      history: [],
      agentId: '',
    };
    fill(root, roomFrame(room));
  }

  function turnAway(why: string) {
    if (ctx.alive) fill(root, failNote(why, enter));
  }

  await enter();
}
