// The grids of the calendar. Cells, and the chips that show posts, are reused when the dates change, so that only new
// ones are drawn. Each view has a grid of its own, which stays hidden in the page and is laid out before it is shown.
import { dayKey, hhmm, partsInZone } from '../../../../shared/zoned-time.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, type Child } from '../../host/index.ts';
import type { Hub } from '../hub.ts';
import type { Slot, Suggestion } from '../post-records.ts';
import { dayText, fullDay } from '../post-time.ts';
import { t } from '../words.ts';
import { calendarCell, type Cell, type CellWays } from './cell.ts';
import { cellKey, type Target } from './moving.ts';
import { networkRow } from './network-row.ts';
import { VIEWS, type CalendarViewName, type ShownDay } from './window.ts';

const MOST_KEPT = 600;
const HOURS = Array.from({ length: 24 }, (_, hour) => hour);

export interface Drawn {
  view: CalendarViewName;
  days: ShownDay[];
  rows: string[];
  slots: readonly Slot[];
  suggestions: readonly Suggestion[];
  /** The network of the filter, for new posts in the month view, which has no rows for networks. */
  network: string;
  /** The key of the present day. */
  today: string;
  /** A changed number redraws every cell. */
  state: number;
}

/** The day and hour of each time, remembered because converting to a zone is slow. */
const clocks = new Map<string, { day: string; h: number }>();

function clockAt(at: number, zone: string) {
  const key = `${at} ${zone}`;
  let clock = clocks.get(key);
  if (!clock) {
    if (clocks.size > 5000) clocks.clear();
    const parts = partsInZone(at, zone);
    clock = { day: dayKey(parts), h: parts.h };
    clocks.set(key, clock);
  }
  return clock;
}

function grouped<One extends { at: number; platform: string }>(
  all: readonly One[],
  { view }: Drawn,
  zone: string,
): Map<string, One[]> {
  const groups = new Map<string, One[]>();
  for (const one of all) {
    const clock = clockAt(one.at, zone);
    const platform = view === 'month' ? '' : one.platform;
    const key = cellKey(platform, clock.day, view === 'day' ? clock.h : undefined);
    const group = groups.get(key);
    if (group) group.push(one);
    else groups.set(key, [one]);
  }
  for (const group of groups.values()) group.sort((one, other) => one.at - other.at);
  return groups;
}

export type Grid = ReturnType<typeof calendarGrid>;

export function calendarGrid(hub: Hub, ways: CellWays) {
  const dayNames = new Map<string, string>();
  function nameOf(day: ShownDay) {
    const name = dayNames.get(day.key) ?? fullDay(day);
    dayNames.set(day.key, name);
    return name;
  }
  const views = VIEWS.map((view) => viewGrid(hub, view, ways, nameOf));
  const gridOf = ({ view }: Pick<Drawn, 'view'>) => views[VIEWS.indexOf(view)]!;
  let shown = views[0]!;

  return {
    nodes: views.map(({ holder }) => holder),
    /** The grid of the view that is shown. */
    node: () => shown.node,
    draw(drawn: Drawn) {
      const next = gridOf(drawn);
      next.draw(drawn);
      if (next !== shown) shown.holder.classList.remove('shown');
      next.holder.classList.add('shown');
      shown = next;
    },
    /** Draws other dates or another view before they are shown. Returns false if there was no time for everything. */
    prepare(drawn: Drawn, hasTime: () => boolean): boolean {
      const next = gridOf(drawn);
      return next.makeCells(drawn, hasTime) && (next === shown || next.layOut(drawn, hasTime));
    },
    chipOf: (id: string) =>
      shown.node.querySelector<HTMLElement>(`.gantt-chip[data-slot="${CSS.escape(id)}"]`) ?? undefined,
    cellOf: (target: Target) => shown.cellOf(target),
  };
}

function viewGrid(hub: Hub, view: CalendarViewName, ways: CellWays, nameOf: (day: ShownDay) => string) {
  const node = h('.gantt-grid', { role: 'grid', ariaLabel: t('views.gantt'), dataset: { view } });
  const holder = h('.gantt-view', node);
  const head = h('.gantt-row.gantt-head', { role: 'row' });
  const cells = new Map<string, Cell>();
  let shown = new Set<Cell>();
  const networkRows = new Map<string, ReturnType<typeof networkRow>>();
  const weeks = Array.from({ length: 6 }, () => h('.gantt-row', { role: 'row' }));
  let groups: ReturnType<typeof groupsOf> | undefined;
  const whenOtherHead = whenDifferent();

  function drawHead({ days, today }: Drawn) {
    whenOtherHead([days.map(({ key }) => key), today], () => {
      const corner = view !== 'month' && h('.gantt-network', { role: 'columnheader' }, t('platform'));
      const heads: Child[] =
        view === 'day'
          ? HOURS.map((hour) => h('.gantt-column', { role: 'columnheader' }, hhmm({ h: hour, mi: 0 })))
          : days.slice(0, view === 'month' ? 7 : undefined).map((day) => {
              const weekday = dayText(day, { weekday: 'short' });
              const isToday = day.key === today;
              const holder = h('.gantt-column', {
                role: 'columnheader',
                class: isToday && view !== 'month' && 'today',
              });
              if (view === 'month') return fill(holder, weekday);
              return fill(
                holder,
                h(
                  'button.ghost',
                  {
                    type: 'button',
                    tabIndex: -1,
                    ariaDescription: fullDay(day),
                    ariaCurrent: isToday ? 'date' : null,
                    onclick: () => ways.openDay(day),
                  },
                  h('span', weekday),
                  ' ',
                  h('b', [day.d]),
                ),
              );
            });
      fill(head, corner, heads);
    });
  }

  /** Puts the children in the wanted order, without touching children that are already in the right place. */
  function arrange(holder: HTMLElement, wanted: HTMLElement[]) {
    const staying = new Set(wanted);
    for (const child of [...holder.children]) if (!staying.has(child as HTMLElement)) child.remove();
    let cursor = holder.firstElementChild;
    for (const child of wanted) {
      if (child === cursor) cursor = cursor.nextElementSibling;
      else holder.insertBefore(child, cursor);
    }
  }

  const groupsOf = (drawn: Drawn) => ({
    state: drawn.state,
    slots: grouped(drawn.slots, drawn, hub.zone()),
    suggestions: grouped(drawn.suggestions, drawn, hub.zone()),
  });
  function groupsFor(drawn: Drawn) {
    if (groups?.state !== drawn.state) groups = groupsOf(drawn);
    return groups;
  }

  function cellFor({ network }: Drawn, platform: string, day: ShownDay, hour?: number): Cell {
    const key = cellKey(platform, day.key, hour);
    // a month's cells also depend on the month that is shown and on the network filter
    const name = view === 'month' ? `${key}${day.inMonth}${network}` : key;
    const target = { platform: platform || network, day, hour };
    const cell = cells.get(name) ?? calendarCell(hub, ways, view, target, nameOf(day));
    cells.set(name, cell);
    return cell;
  }

  function show(drawn: Drawn, platform: string, day: ShownDay, hour?: number): Cell {
    const { slots, suggestions } = groupsFor(drawn);
    const key = cellKey(platform, day.key, hour);
    const cell = cellFor(drawn, platform, day, hour);
    cell.show(
      `${drawn.state} ${drawn.today}`,
      day.key === drawn.today,
      slots.get(key) ?? [],
      suggestions.get(key) ?? [],
    );
    return cell;
  }

  /** Cells of hidden dates are kept, in case the owner returns to these dates. Drops them when there are too many. */
  function dropMany() {
    if (cells.size <= MOST_KEPT) return;
    for (const [name, cell] of cells) if (!shown.has(cell)) cells.delete(name);
  }

  function draw(drawn: Drawn) {
    const { days, rows } = drawn;
    node.style.setProperty('--days', String(view === 'day' ? 24 : view === 'month' ? 7 : days.length));
    shown = new Set();
    const place = (platform: string, day: ShownDay, hour?: number) => {
      const cell = show(drawn, platform, day, hour);
      shown.add(cell);
      if (!cell.node.isConnected) cell.node.classList.remove('drop'); // a drag may have left this class
      return cell.node;
    };

    drawHead(drawn);
    const lines: HTMLElement[] = [head];
    if (view === 'month')
      for (const [at, week] of weeks.slice(0, days.length / 7).entries()) {
        arrange(
          week,
          days.slice(at * 7, at * 7 + 7).map((day) => place('', day)),
        );
        lines.push(week);
      }
    else
      for (const platform of rows) {
        const line = networkRows.get(platform) ?? networkRow(hub, platform);
        networkRows.set(platform, line);
        line.update();
        const own =
          view === 'day'
            ? HOURS.map((hour) => place(platform, days[0]!, hour))
            : days.map((day) => place(platform, day));
        arrange(line.row, [line.about, ...own]);
        lines.push(line.row);
      }
    arrange(node, lines);
    dropMany();
  }

  return {
    node,
    holder,
    draw,
    /** Builds the cells before their dates are shown. Returns false if there was no time for all cells. */
    makeCells(drawn: Drawn, hasTime: () => boolean): boolean {
      dropMany();
      for (const platform of view === 'month' ? [''] : drawn.rows)
        for (const day of drawn.days)
          for (const hour of view === 'day' ? HOURS : [undefined]) {
            if (!hasTime()) return false;
            show(drawn, platform, day, hour);
          }
      return true;
    },
    /** Lays out a hidden grid before it is shown, by asking for the size of its parts. The browser keeps the result. */
    layOut(drawn: Drawn, hasTime: () => boolean): boolean {
      draw(drawn);
      for (const part of node.querySelectorAll<HTMLElement>('.gantt-row > *, .gantt-chip > *')) {
        if (!hasTime()) return false;
        void part.offsetHeight;
      }
      return true;
    },
    cellOf: ({ platform, day, hour }: Target) =>
      [...cells.values()].find(({ node: cell, target }) => {
        const isRow = view === 'month' || target.platform === platform;
        return cell.isConnected && isRow && target.day.key === day.key && target.hour === hour;
      })?.node,
  };
}
