// The list of restore points, or that of the activity log. While the owner is using either list, existing rows are
// updated, but none are added or moved.
import { failedNote } from '../../../controls/load-notes.ts';
import { panelSection } from '../../../controls/panel-parts.ts';
import { el } from '../../../shared/element.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { t } from '../../../words/lookup.ts';

const emptyWords = { restore_points: 'restore_points_none', activity: 'activity_empty' } as const;

export function listSection<Item extends { id: string }>(
  name: keyof typeof emptyWords,
  build: (item: Item) => LiveRow<Item>,
) {
  const section = panelSection(
    () => t(`${name}_title`),
    () => t(`${name}_hint`),
  );
  section.dataset.list = name;
  section.tabIndex = -1;
  section.hidden = true;
  const list = el('ul', 'panel-rows');
  const empty = el('p', 'panel-none', () => t(emptyWords[name]));
  section.append(list, empty);
  const rows = rowsById(list, build, section);
  let latest: Item[] | null = null;
  let failure: HTMLElement | undefined;

  function showFailure(note?: HTMLElement) {
    if (failure?.contains(document.activeElement)) section.focus({ preventScroll: true });
    failure?.remove();
    failure = note && section.appendChild(note);
  }

  return {
    section,
    /** Stores the latest items for the next `paint`. With `null` the section is hidden. */
    take(items: Item[] | null) {
      latest = items;
      showFailure();
    },
    fail(reason: unknown, retry: () => unknown) {
      latest = [];
      showFailure(failedNote(reason, retry));
    },
    /** Shows the latest items. Adds and moves rows only if `mayMove`. Returns how many items still have no row. */
    paint(mayMove: boolean): number {
      if (latest && !mayMove) return rows.updateShown(latest);
      rows.show(latest ?? []);
      section.hidden = !latest;
      empty.hidden = Boolean(latest?.length || failure);
      return 0;
    },
  };
}
