import { replaceRows } from '../../shared/replace-rows.ts';
import type { ScreenContext } from '../host/index.ts';

/** What a tall window shows, and what a frame has time for. */
const AT_ONCE = 30;
/** While the owner types a word, the rest of its letters come first. */
const REST_AFTER_MS = 200;

/**
 * A list of any length that stands at once: its first rows come with the call, the others in the frames after it. A row
 * is built anew only when its item has changed.
 */
export function longList<Item extends { id: string }>(
  ctx: Pick<ScreenContext, 'later'>,
  list: HTMLElement,
  build: (item: Item) => HTMLElement,
) {
  const built = new Map<string, { signature: string; row: HTMLElement }>();
  let latest: readonly Item[] = [];
  let stopGrowing = () => {};

  function rowOf(item: Item) {
    const signature = JSON.stringify(item);
    const known = built.get(item.id);
    if (known?.signature === signature) return known.row;
    const row = build(item);
    row.dataset.id = item.id;
    built.set(item.id, { signature, row });
    return row;
  }

  /** `anew`: another choice of items, so that nothing has to stay where the owner is reading. */
  return (items: readonly Item[], { anew = false } = {}) => {
    stopGrowing();
    // one more letter often finds the same
    const isSame =
      anew && items.length === latest.length && items.every(({ id }, at) => id === latest[at]!.id);
    latest = items;
    let shown = Math.max(AT_ONCE, anew && !isSame ? 0 : list.childElementCount);
    if (!isSame) {
      const first = items.slice(0, shown).map(rowOf);
      // many rows go faster at once; one by one they keep the focus and whatever is pressed
      if (anew && !list.contains(document.activeElement)) list.replaceChildren(...first);
      else replaceRows(list, first, 'id');
    }
    function grow() {
      list.append(...items.slice(shown, (shown += AT_ONCE)).map(rowOf));
      growOn(16);
    }
    function growOn(ms: number) {
      stopGrowing = shown < items.length ? ctx.later(ms, grow) : () => {};
    }
    growOn(anew ? REST_AFTER_MS : 16);
  };
}
