// A table of switches with a column for each agent. It is built anew when its data was read again; a click only updates
// cells. For the keyboard it is one Tab stop: arrows move, Space and Enter switch. 300 agents with as many connections
// make ninety thousand cells, so rows and columns are added as the owner scrolls, and only rows near the visible part
// have cells.
import { firstColumns, firstRows, grownList } from '../../shared/long-list.ts';
import { nearnessObserver } from '../../shared/when-near.ts';
import { runStatusText } from '../../words/run-words.ts';
import { badge, h, type Child } from '../host/index.ts';
import type { MatrixAgent } from './matrix.ts';
import { t } from './words.ts';

interface CellState {
  isOn: boolean;
  isStaged: boolean;
}

export interface GridRow {
  id: string;
  lead?: Child;
  name: string;
  about: string;
  /** A text that is shown instead of the row's cells. */
  note?: string;
  cell?(agent: MatrixAgent): Switch;
}

interface Switch {
  title: string;
  isOff?: boolean;
  state(): CellState;
  press(): void;
}

/**
 * What is drawn, so that a rebuilt table keeps it: the number of rows and columns, and the ids of the rows with cells.
 */
export const drawnGrid = () => ({
  down: firstRows(10),
  across: firstColumns(10),
  withCells: new Set<string>(),
});

export function grid(
  head: string,
  agents: MatrixAgent[],
  rows: GridRow[],
  empty: string,
  drawn: ReturnType<typeof drawnGrid>,
) {
  if (!agents.length) return { node: h('p.empty', t('no_active_agents')), paint() {} };
  type Cell = { button: HTMLElement; state(): CellState };
  const { withCells } = drawn;
  if (!withCells.size) for (const { id } of rows.slice(0, drawn.down.step)) withCells.add(id);

  let columns: readonly MatrixAgent[] = [];
  const lines = new Map<Element, ReturnType<typeof lineOf>>();
  const nearness = nearnessObserver((changes) => {
    for (const { target, isIntersecting, boundingClientRect } of changes)
      if (boundingClientRect.height) lines.get(target)!.setNear(isIntersecting); // without a height, the tab is hidden
  }, '300px');

  function headOf({ name, role, isManager, status }: MatrixAgent) {
    const column = h(
      'th',
      { scope: 'col' },
      h('bdi', name),
      isManager && badge(t('acc_perms_manager'), 'warn'),
      !!status && status !== 'active' && h('span.ns-faint', runStatusText(status) || status),
    );
    column.dataset.tip = role ? `${name} · ${role}` : name;
    return column;
  }

  function lineOf(row: GridRow) {
    const line = h(
      'tr',
      { dataset: { row: row.id } },
      h(
        'th',
        { scope: 'row' },
        h(
          '.perm-label',
          row.lead,
          h(
            'div',
            h('.perm-name', { dir: 'auto', 'data-row-name': '' }, row.name),
            h('.ns-faint', { dir: 'auto' }, row.about),
          ),
        ),
      ),
      !row.cell && h('td.perm-note', { colSpan: agents.length }, h('span.ns-faint', row.note)),
    );
    const own: Cell[] = [];
    /** Adds the cells of new columns. */
    function widen() {
      if (row.cell && withCells.has(row.id))
        line.append(...columns.slice(own.length).map((agent) => cellOf(row.cell!(agent), agent, own)));
    }
    function setNear(isNear: boolean) {
      if (isNear) {
        withCells.add(row.id);
        widen();
      } else if (row.cell && !line.querySelector('[tabindex="0"]')) {
        withCells.delete(row.id);
        own.length = 0;
        line.replaceChildren(line.firstElementChild!);
      }
    }
    widen();
    return { line, widen, setNear, paint: () => own.forEach(mark) };
  }

  /** `own` holds all cells of the row. Each click repaints them, since one switch may turn off another in its row. */
  function cellOf({ title, isOff = false, state, press }: Switch, agent: MatrixAgent, own: Cell[]) {
    const button = h('button.perm-cell', {
      type: 'button',
      tabIndex: -1,
      ariaLabel: title,
      dataset: { agent: agent.id, tip: title },
    });
    if (isOff) button.ariaDisabled = 'true';
    button.onclick = () => {
      if (isOff) return;
      press();
      own.forEach(mark);
    };
    const made = { button, state };
    own.push(made);
    mark(made);
    return h('td', button);
  }

  const heads = h('tr', h('th', { scope: 'col' }, head));
  const body = h('tbody', !rows.length && h('tr', h('td.perm-note', { colSpan: agents.length + 1 }, empty)));
  const table: HTMLTableElement = h(
    'table.perm-grid',
    { onkeydown: walk, onfocusin: keepStop },
    h('thead', heads),
    body,
  );
  function widen(shown: readonly MatrixAgent[]) {
    heads.append(...shown.slice(columns.length).map(headOf));
    columns = shown;
    for (const { widen } of lines.values()) widen();
  }
  function lengthen(shown: readonly GridRow[]) {
    for (const row of shown.slice(lines.size)) {
      const made = lineOf(row);
      lines.set(made.line, made);
      body.append(made.line);
      nearness.observe(made.line);
    }
  }

  /** Lets the Tab key reach only the cell that was used last. */
  function keepStop({ target }: FocusEvent) {
    if (!(target as HTMLElement).matches('.perm-cell')) return;
    for (const old of table.querySelectorAll<HTMLElement>('.perm-cell[tabindex="0"]')) old.tabIndex = -1;
    (target as HTMLElement).tabIndex = 0;
  }

  function walk(event: KeyboardEvent): void {
    const cell = (event.target as HTMLElement).closest('td');
    if (!cell) return;
    const step = table.matches(':dir(rtl)') ? -1 : 1;
    const across = { ArrowRight: step, ArrowLeft: -step }[event.key];
    const down = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!across && !down) return;
    event.preventDefault();
    let row = cell.parentElement as HTMLTableRowElement | null;
    if (across) return focusAt(row, cell.cellIndex + across);
    do {
      row = (
        down === 1 ? row?.nextElementSibling : row?.previousElementSibling
      ) as HTMLTableRowElement | null;
      if (row) lines.get(row)?.setNear(true);
    } while (row && !row.querySelector('.perm-cell'));
    focusAt(row, cell.cellIndex);
  }

  const focusAt = (row: HTMLTableRowElement | null, at: number) =>
    row?.cells[at]?.querySelector<HTMLElement>('.perm-cell')?.focus();

  function mark({ button, state }: Cell) {
    const { isOn, isStaged } = state();
    const [pressed, staged] = [String(isOn), String(isStaged)];
    if (button.ariaPressed !== pressed) button.ariaPressed = pressed;
    if (button.dataset.staged !== staged) button.dataset.staged = staged;
  }
  const paint = () => lines.forEach((line) => line.paint());
  grownList(heads, widen, drawn.across).show(agents);
  grownList(body, lengthen, drawn.down).show(rows);
  const first = body.querySelector<HTMLElement>('.perm-cell');
  if (first) first.tabIndex = 0;
  return { node: h('.perm-box', table), paint };
}
