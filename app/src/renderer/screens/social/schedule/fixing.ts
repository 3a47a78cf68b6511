// The fixes that the platform offers for a post: some change the post, others make a new version of its file, which the
// owner then approves.
import type { ScreenContext } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { PostProblem } from '../post-records.ts';
import type { ItemDetail } from '../records.ts';
import { t } from '../words.ts';

const OF_THE_POST = ['format', 'caption', 'slides'];
const OF_ITS_FILE = ['compress', 'trim', 'convert', 'fit'];
const FIRST_LOOK_MS = 2500;
const LOOK_MS = 3000;

interface Ways {
  item(): ItemDetail['item'] | undefined;
  load(): Promise<ItemDetail | undefined>;
  chooseFormat(format: string): void;
  /**
   * Opens the item's review, where the owner changes the texts on the tab "copy", or the slides. These are beside every
   * tab, so "comments", the first tab, is opened for them.
   */
  edit(tab: 'copy' | 'comments'): void;
  /** Called when the owner has approved the fixed version, which is then the one to publish. */
  approved(): void;
  sayTrouble(text: string): void;
  changed(): void;
}

export type Fixing = ReturnType<typeof fixing>;

export function fixing(ctx: ScreenContext, hub: Hub, ways: Ways) {
  const state = {
    isAsking: false,
    version: undefined as { id: string; number: number; isReady: boolean } | undefined,
  };
  const begin = ctx.newest();
  let stopLooking = () => {};

  function end() {
    begin(); // drops an answer that may still come for an earlier item
    stopLooking();
    Object.assign(state, { isAsking: false, version: undefined });
  }
  function fail(text: string) {
    end();
    ways.sayTrouble(text);
  }

  async function fix({ fix: way, params }: PostProblem) {
    const item = ways.item();
    ways.sayTrouble('');
    if (way === 'format') return ways.chooseFormat(String(params.format || 'post'));
    if (way === 'caption' || way === 'slides') return ways.edit(way === 'caption' ? 'copy' : 'comments');
    const from = String(params.version_id || item?.approvedVersion || item?.currentVersion || '');
    if (!item || !from) return;
    state.isAsking = true;
    ways.changed();
    const isWanted = begin();
    try {
      const { id, number, state: made } = await hub.calls.fixVersion(item.id, from, way, params);
      if (!isWanted()) return;
      state.version = { id, number, isReady: made === 'ready' };
      if (!state.version.isReady) stopLooking = ctx.later(FIRST_LOOK_MS, look);
    } catch (failure) {
      return isWanted() && fail(failureText(failure, t('genericError')));
    }
    state.isAsking = false;
    ways.changed();
  }

  async function look() {
    const detail = await ways.load();
    const made = detail?.versions.find(({ id }) => id === state.version?.id);
    if (!state.version || ctx.signal.aborted) return;
    if (made?.state === 'failed') return fail(t('sched.fixFailed', { e: made.error }));
    if (made?.state === 'ready') state.version = { id: made.id, number: made.number, isReady: true };
    else stopLooking = ctx.later(LOOK_MS, look);
    ways.changed();
  }

  async function approve() {
    const item = ways.item();
    if (!item || !state.version) return;
    try {
      await hub.calls.approve(item.id, state.version.id);
    } catch (failure) {
      return ways.sayTrouble(failureText(failure, t('genericError')));
    }
    await ways.load(); // until then the post would be planned with the version before the fix
    end();
    ways.approved();
    ways.changed();
  }

  return {
    /** Callers must only read the state. */
    state,
    /** Whether a fixed version is being made or waits for approval. Meanwhile the post can't be planned. */
    isUnderWay: () => state.isAsking || !!state.version,
    isOffered: ({ fix: way }: PostProblem) => [...OF_THE_POST, ...OF_ITS_FILE].includes(way),
    fix,
    approve,
    end,
  };
}
