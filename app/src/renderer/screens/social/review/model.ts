// The state of a piece of content (item) under review: the platform's data, and what the owner has chosen to see.
import { readsInOrder } from '../../../../shared/late-answers.ts';
import { errorText, type ScreenContext } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { ItemDetail, ReviewComment, Style } from '../records.ts';
import { t } from '../words.ts';
import { derive, type Chosen } from './derive.ts';

const POLL_MS = 15_000;

export type TabName = 'comments' | 'posts' | 'preview' | 'rounds' | 'brain' | 'chat' | 'copy' | 'details';

export type Review = ReturnType<typeof openReview>;

export function openReview(ctx: ScreenContext, hub: Hub, id: string, draw: () => void) {
  const { calls } = hub;
  const isOpen = ctx.newest()();
  const begin = readsInOrder();
  const chosen: Chosen = { version: '', comment: '', filter: 'open' };
  /** The id of the newest version that the owner has seen or was told about. */
  let lastSeen = '';
  let stylesOf = '';
  const state = {
    detail: undefined as ItemDetail | undefined,
    trouble: '',
    /** A new version that has arrived while another version was shown. */
    arrived: undefined as { id: string; number: number } | undefined,
    styles: [] as Style[],
  };

  async function load(): Promise<ItemDetail | undefined> {
    const isWanted = begin();
    try {
      const detail = await calls.item(id);
      if (!isOpen()) return undefined;
      if (!isWanted()) return state.detail;
      state.detail = detail;
      state.trouble = '';
      lookForNewVersion(detail);
      void loadStyles(detail.item.business);
      draw();
      return detail;
    } catch (failure) {
      if (!isOpen()) return undefined;
      state.trouble = errorText(failure, t('genericError'));
      if (!state.detail) draw(); // if older data is shown, it stays until the next poll
      return undefined;
    }
  }

  /** Notes a new version without showing it: the owner may be watching another version. */
  function lookForNewVersion(detail: ItemDetail) {
    const { ready } = derive(detail, chosen);
    const current = detail.item.currentVersion;
    chosen.version ||= ready.at(-1)?.id ?? '';
    if (lastSeen && current && current !== lastSeen && current !== chosen.version)
      state.arrived = ready.find((version) => version.id === current);
    lastSeen = current || lastSeen;
  }

  async function loadStyles(business: string) {
    if (stylesOf === business) return;
    stylesOf = business;
    const styles = await calls.styles(business).catch(() => []);
    if (!isOpen() || stylesOf !== business) return;
    state.styles = styles;
    draw();
  }

  /** Call this after a change of the item. */
  async function saved() {
    await load();
    void hub.reloadLists();
  }

  /** Makes a change. Returns whether it was made; a toast tells why not. */
  async function change(act: () => Promise<unknown>): Promise<boolean> {
    try {
      await act();
    } catch (failure) {
      hub.ctx.toastFailure(failure, failureText(failure, t('genericError')));
      return false;
    }
    await saved();
    return true;
  }

  ctx.every(POLL_MS, load);

  return {
    ctx,
    hub,
    id,
    state,
    chosen,
    load,
    saved,
    change,
    draw,
    /** Only call this once `state.detail` is loaded. */
    derived: () => derive(state.detail!, chosen),
    showVersion(version: string) {
      Object.assign(chosen, { version, comment: '' });
      state.arrived = undefined;
      draw();
    },
    /** Shows the owner's own new version at once, unless the shown version `stays`. */
    takeIn(version: string, { stays = false } = {}) {
      lastSeen = version;
      if (state.arrived?.id === version) state.arrived = undefined;
      if (!stays) Object.assign(chosen, { version, comment: '' });
      draw();
    },
    select(comment: ReviewComment['id']) {
      chosen.comment = comment;
      draw();
    },
    openItem: (item: string) => item !== id && hub.openItem(item),
  };
}
