// The calendar by keyboard: Tab reaches one control, arrows move between cells, or carry a post taken up with Space.
import { dayKey, partsInZone } from '../../../../shared/zoned-time.ts';
import { h } from '../../host/index.ts';
import type { Hub } from '../hub.ts';
import { t } from '../words.ts';
import { describe, timeLabel, titleOf, type Carried, type Target } from './moving.ts';
import type { CalendarViewName, ShownDay } from './window.ts';
import { dayList, noonOf } from '../rules/calendar-days.ts';

interface Ways {
  view(): CalendarViewName;
  days(): ShownDay[];
  rows(): string[];
  shiftBy(steps: number): void;
  cellOf(target: Target): HTMLElement | undefined;
  timeHere(carried: Carried, target: Target): number | undefined;
  /** The post of the focused chip, if this post can be moved. */
  carriedBy(chip: Element | null): Carried | undefined;
  place(carried: Carried, target: Target): void;
  /** Remembers the dates that are shown, and returns a function that brings them back. */
  remember(): () => void;
  focusOn(carried: Carried): void;
}

const arrows: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** Lets keys move the focus and posts. `shown` returns the visible grid; the `box` also holds the hidden ones. */
export function calendarKeys(hub: Hub, box: HTMLElement, shown: () => HTMLElement, ways: Ways) {
  const told = announcer();
  let lifted: { carried: Carried; target: Target; goBack(): void } | undefined;

  const controls = (cell: Element | undefined) => [...(cell?.querySelectorAll('button') ?? [])];

  /** Makes `control` the only one that the Tab key reaches. */
  function rove(control: HTMLElement | undefined) {
    for (const other of shown().querySelectorAll<HTMLElement>('[tabindex="0"]')) other.tabIndex = -1;
    if (control) control.tabIndex = 0;
  }
  box.addEventListener('focusin', ({ target }) => {
    if (target instanceof HTMLButtonElement) rove(target);
  });

  function walk(from: HTMLElement, [x, y]: [number, number]) {
    const cell = from.closest('.gantt-row > *');
    const row = cell?.parentElement;
    if (!cell || !row) return;
    const step = x * (box.matches(':dir(rtl)') ? -1 : 1);
    if (step) {
      for (let next = sibling(cell, step); next; next = sibling(next, step)) {
        const [first] = controls(next);
        if (first) return first.focus();
      }
      return;
    }
    const own = controls(cell);
    const beside = own[own.indexOf(from as HTMLButtonElement) + y];
    if (beside) return beside.focus();
    const at = [...row.children].indexOf(cell);
    for (let next = sibling(row, y); next; next = sibling(next, y)) {
      const all = controls(next.children[at]);
      const to = y > 0 ? all[0] : all.at(-1);
      if (to) return to.focus();
    }
  }

  function lift(carried: Carried) {
    const { slot, item } = carried;
    const zone = hub.zone();
    const isDayView = ways.view() === 'day';
    const clock = partsInZone(slot?.at ?? Date.now(), zone);
    const day = ways.days().find(({ key }) => key === dayKey(clock)) ?? ways.days()[0]!;
    const wanted = slot?.platform ?? item!.platforms.find((one) => ways.rows().includes(one));
    const platform = wanted && ways.rows().includes(wanted) ? wanted : ways.rows()[0]!;
    const target = {
      platform: ways.view() === 'month' ? hub.filter.platform : platform,
      day,
      ...(isDayView && { hour: clock.h }),
    };
    lifted = { carried, target, goBack: ways.remember() };
    box.classList.add('lifting');
    aim(target);
    told.say(t('gantt.lifted', { n: titleOf(carried) }));
  }

  /** Shows where the post would go, and says it to screen readers. */
  function aim(target: Target) {
    if (!lifted) return;
    lifted.target = target;
    const at = ways.timeHere(lifted.carried, target);
    const cell = ways.cellOf(target);
    for (const other of box.querySelectorAll('.drop')) if (other !== cell) other.classList.remove('drop');
    if (!cell) return;
    cell.classList.add('drop');
    cell.dataset.gives = at === undefined ? '' : timeLabel(at, target, hub.zone());
    cell.focus();
    cell.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    told.say(describe(lifted.carried, target, at, hub));
  }

  function carry([x, y]: [number, number]) {
    const { target } = lifted!;
    const rows = ways.rows();
    const step = x * (box.matches(':dir(rtl)') ? -1 : 1);
    const isMonth = ways.view() === 'month';
    if (y && !isMonth) {
      const platform = rows[rows.indexOf(target.platform) + y];
      return platform && aim({ ...target, platform });
    }
    if (target.hour !== undefined) {
      const hour = target.hour + step;
      if (hour >= 0 && hour < 24) return aim({ ...target, hour });
      return onDay(step, { ...target, hour: (hour + 24) % 24 });
    }
    onDay(isMonth ? step + 7 * y : step, target);
  }

  function onDay(by: number, target: Target) {
    const zone = hub.zone();
    const [next] = dayList(noonOf(target.day, zone, by), zone, 1);
    const shown = () => ways.days().find(({ key }) => key === next!.key);
    if (!shown()) ways.shiftBy(Math.sign(by));
    const day = shown();
    if (day) aim({ ...target, day });
  }

  function letGo() {
    const was = lifted;
    lifted = undefined;
    box.classList.remove('lifting');
    for (const cell of box.querySelectorAll('.drop')) cell.classList.remove('drop');
    return was;
  }

  box.addEventListener('keydown', (event) => {
    const { key, target, repeat } = event;
    const by = arrows[key];
    if (lifted) {
      const isDrop = (key === 'Enter' || key === ' ') && !repeat;
      if (key === 'Tab') return void putBack();
      if (!by && !isDrop && key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
      if (by) carry(by);
      else if (isDrop) {
        const { carried, target: chosen } = letGo()!;
        ways.place(carried, chosen);
      } else putBack();
      return;
    }
    if (by && target instanceof HTMLElement) {
      event.preventDefault();
      return walk(target, by);
    }
    const carried = key === ' ' && !repeat && ways.carriedBy(target as Element);
    if (!carried) return;
    event.preventDefault();
    lift(carried);
  });
  // when a click moves the focus to something outside the calendar, the move of a post by keyboard is cancelled
  box.addEventListener('focusout', ({ relatedTarget }) => {
    if (lifted && relatedTarget && !box.contains(relatedTarget as Node)) letGo();
  });

  function putBack() {
    const was = letGo();
    if (!was) return;
    was.goBack();
    ways.focusOn(was.carried);
    told.say(t('gantt.putBack', { n: titleOf(was.carried) }));
  }

  return {
    node: told.node,
    lift,
    isLifting: () => !!lifted,
    /** Call this after drawing: marks the target's cell again, or gives Tab a control to reach. */
    settle() {
      if (lifted) return void ways.cellOf(lifted.target)?.classList.add('drop');
      const grid = shown();
      if (grid.querySelector('[tabindex="0"]')) return;
      rove(grid.querySelector<HTMLElement>('.today button') ?? grid.querySelector('button') ?? undefined);
    },
  };
}

const sibling = (element: Element, step: number) =>
  step > 0 ? element.nextElementSibling : element.previousElementSibling;

function announcer() {
  const node = h('p.gantt-told', { role: 'status', 'aria-live': 'assertive' });
  return { node, say: (text: string) => void (node.textContent = text) };
}
