// One cell of the calendar: its posts, the suggested times, and the button for a new post.
import { takeDrops } from '../../../controls/dragging.ts';
import { hhmm, partsInZone } from '../../../../shared/zoned-time.ts';
import { fill, h } from '../../host/index.ts';
import { networkLabel } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { Slot, Suggestion } from '../post-records.ts';
import { t } from '../words.ts';
import { POST_TYPE, postChip, type Chip, type ChipDrag } from './chip.ts';
import { hintOf, type Target } from './moving.ts';
import type { CalendarViewName, ShownDay } from './window.ts';

/** How many posts a cell shows. */
const MOST = { month: 4, week: 15, twoweeks: 15, day: Infinity };

export interface CellWays {
  isMoving(id: string): boolean;
  drag: ChipDrag;
  openDay(day: ShownDay): void;
  /** Plans a new post, at the suggested time if a suggestion was pressed. */
  plan(target: Target, suggestion?: Suggestion): void;
  /** When a post dropped here would be published, in a few words. Undefined if it can't go here. */
  offers(target: Target): string | undefined;
  drop(target: Target): void;
}

export interface Cell {
  node: HTMLElement;
  target: Target;
  /** Redraws the cell, unless it was last drawn for the same `state`, a text that changes whenever the data do. */
  show(state: string, isToday: boolean, slots: readonly Slot[], suggestions: readonly Suggestion[]): void;
}

export function calendarCell(
  hub: Hub,
  ways: CellWays,
  view: CalendarViewName,
  target: Target,
  dayName: string,
): Cell {
  const { platform, day, hour } = target;
  const isMonth = view === 'month';
  const clock = hour !== undefined && hhmm({ h: hour, mi: 0 });
  const where = [platform && networkLabel(platform), dayName, clock].filter(Boolean).join(', ');
  const add = h('button.ghost.gantt-add', {
    type: 'button',
    tabIndex: -1,
    ariaLabel: t('gantt.add', { w: where }),
    onclick: () => ways.plan(target),
  });
  const cell = h('.gantt-cell', { role: 'gridcell', tabIndex: -1 });
  cell.classList.toggle('elsewhere', isMonth && !day.inMonth);
  takeDrops(
    cell,
    POST_TYPE,
    () => ways.drop(target),
    () => {
      const offer = ways.offers(target);
      cell.dataset.gives = offer ?? '';
      return offer !== undefined;
    },
  );
  let drawnFor = '';
  let chips = new Map<string, Chip>();

  function chipsOf(slots: readonly Slot[]) {
    chips = new Map(slots.map(({ id }) => [id, chips.get(id) ?? postChip(hub, id, dayName, ways.drag)]));
    return slots.map((slot) => {
      const chip = chips.get(slot.id)!;
      chip.show(slot, ways.isMoving(slot.id));
      return chip.node;
    });
  }

  const suggested = (suggestion: Suggestion) => {
    const time = hhmm(partsInZone(suggestion.at, hub.zone()));
    return h(
      'button.gantt-suggested',
      {
        type: 'button',
        tabIndex: -1,
        ariaLabel: `${time} ${t('gantt.recommended')}, ${where}`,
        dataset: { tip: hintOf(suggestion) },
        onclick: () => ways.plan(target, suggestion),
      },
      h('time', time),
      ' ',
      view !== 'twoweeks' && h('span', t('gantt.recommended')),
    );
  };

  const dayNumber = (count: number) =>
    h(
      'span.gantt-day-number',
      h('b', [day.d]),
      count > 0 && h('span', count === 1 ? t('gantt.onePost') : t('gantt.posts', { n: count })),
    );
  const moreButton = (n: number) =>
    h(
      'button.ghost.gantt-more',
      { type: 'button', tabIndex: -1, onclick: () => ways.openDay(day) },
      t('gantt.more', { n }),
    );

  return {
    node: cell,
    target,
    show(state, isToday, slots, suggestions) {
      if (drawnFor === state) return;
      drawnFor = state;
      cell.classList.toggle('today', isToday);
      const shown = slots.slice(0, MOST[view]);
      const hidden = slots.length - shown.length;
      fill(
        cell,
        isMonth && dayNumber(slots.length),
        chipsOf(shown),
        hidden > 0 && moreButton(hidden),
        !isMonth && suggestions.map(suggested),
        add,
      );
    },
  };
}
