import { useMemo, useState, type MouseEvent, type ReactNode } from 'react';
import { useI18n } from '../runtime/index.ts';
import { useWideScreen } from './box-width.ts';
import { useVisibleColumns } from './column-choice.tsx';
import { useRowsOnScroll } from './rows-on-scroll.ts';
import { useSteadyRows } from './steady-rows.ts';
import { Icon } from './icon.tsx';
import { nextSort, sortRows, type TableSort } from './sorting.ts';
import type { View } from './view-choice.tsx';

export interface Column<Row> {
  id: string;
  label: ReactNode;
  cell(row: Row): ReactNode;
  /** A number: aligned to the end, with digits of equal width. */
  num?: boolean;
  /** Buttons: aligned to the end and as narrow as possible. Only screen readers get the heading. */
  isButtons?: boolean;
  /** Puts the parts of the cell below each other. */
  stack?: boolean;
  /** Makes the heading sort by this value. */
  sortValue?(row: Row): unknown;
  /** Makes the heading sort through `onSort`, without a `sortValue`. */
  sortable?: boolean;
  /** The owner can't hide this column. The first column and columns with buttons can never be hidden. */
  required?: boolean;
  /** Hidden until the owner chooses this column. */
  defaultHidden?: boolean;
}

/** What a row shows on a narrow screen. */
export interface NarrowRow<Row> {
  title(row: Row): ReactNode;
  sub?(row: Row): ReactNode;
  /** A short value or a button at the end of the row. */
  trail?(row: Row): ReactNode;
  /** A button beside the row, for rows that open when pressed. */
  button?(row: Row): ReactNode;
}

interface TableProps<Row> {
  /** The table's name for screen readers. */
  label: string;
  columns: Column<Row>[];
  rows: Row[];
  /** The row's `id` by default. */
  rowKey?(row: Row): string;
  /** Called on a click anywhere in the row. For the keyboard, the row's first cell is a button. */
  onOpen?(row: Row): void;
  /** Which rows can be opened; all by default. */
  canOpen?(row: Row): boolean;
  /** The key of the row that is marked as selected. */
  selected?: string;
  /** How a row looks on a narrow screen. If missing, the table scrolls sideways there. */
  narrowRow?: NarrowRow<Row>;
  /** From this width of the screen, in pixels, the table has columns. Below it, `narrowRow` is used. */
  columnsFrom?: number;
  /** The cells of the footer, by column id. */
  foot?: Record<string, ReactNode>;
  dense?: boolean;
  view?: View;
  /** What a row shows as a card. By default the first column is the heading, and the other columns follow. */
  card?(row: Row): ReactNode;
  /** The id under which the owner's choice of columns is stored. The table's `ColumnsPicker` gets the same id. */
  tableId?: string;
  /** How the rows are sorted, if `onSort` sorts them. */
  sort?: TableSort;
  onSort?(sort: TableSort): void;
  /** The text by which the rows were searched. When it changes, a long table starts again with its first rows. */
  search?: string;
  /**
   * For buttons that decide about people: a decided row keeps its place until the pointer leaves the list, so that the
   * next click can't hit another person.
   */
  hasSteadyRows?: boolean;
  /** The ids of the columns that name a row's buttons, if not the first: "Approve Dana Levi Vacation". */
  buttonNameColumns?: string[];
  /** Shown in place of a table without rows. */
  empty?: ReactNode;
}

type Shown<Row> = Omit<TableProps<Row>, 'rows' | 'sort'> & {
  rows: Row[];
  /** The keys of removed rows that still keep their place. */
  gone: ReadonlySet<string>;
  listProps: ReturnType<typeof useSteadyRows>['listProps'];
  end(node: Element | null): void;
  keyOf(row: Row): string;
  sort?: TableSort;
};

const idOf = (row: object) => String((row as { id?: unknown }).id);

/** A collection as a table, as cards, or as a list of rows on a narrow screen. */
export function Table<Row extends object>(props: TableProps<Row>) {
  const { view = 'table', columns, narrowRow, onSort, rowKey: keyOf = idOf, empty } = props;
  const isWide = useWideScreen(props.columnsFrom);
  const { lang } = useI18n();
  const [ownSort, setOwnSort] = useState<TableSort>();
  const sort = onSort ? props.sort : ownSort;

  const valueOf = onSort ? undefined : columns.find(({ id }) => id === sort?.key)?.sortValue;
  const sorted = useMemo(
    () => (sort && valueOf ? sortRows(props.rows, valueOf, sort.direction, lang) : props.rows),
    [props.rows, sort?.key, sort?.direction, lang],
  );
  const { rows: held, gone, listProps } = useSteadyRows(sorted, keyOf, !!props.hasSteadyRows);
  const { rows, end } = useRowsOnScroll(held, props.search);
  if (!rows.length && empty !== undefined)
    return typeof empty === 'string' ? <p className="empty">{empty}</p> : empty;

  const shown = { ...props, rows, gone, listProps, end, keyOf, sort, onSort: onSort ?? setOwnSort };
  if (view === 'cards') return <Cards {...shown} />;
  return isWide || !narrowRow ? <Columns {...shown} /> : <Rows {...shown} narrowRow={narrowRow} />;
}

const OWN_WORK = 'a, button, input, select, textarea, label';

function Columns<Row extends object>({
  label,
  columns,
  rows,
  gone,
  listProps,
  end,
  keyOf,
  onOpen,
  canOpen = () => true,
  selected,
  buttonNameColumns,
  foot,
  dense,
  tableId,
  sort,
  onSort,
}: Shown<Row>) {
  const visible = useVisibleColumns(tableId ?? '', columns);
  const look = ({ num, isButtons, stack }: Column<Row>) =>
    [num && 'num', isButtons && 'act', stack && 'stack'].filter(Boolean).join(' ') || undefined;
  const open = (event: MouseEvent, row: Row) => {
    const control = (event.target as Element).closest(OWN_WORK);
    if (!control || !event.currentTarget.contains(control)) onOpen?.(row);
  };
  return (
    <>
      <div className="web-table-box">
        <table
          className={`web-table ${dense ? 'dense' : ''} ${tableId ? 'many' : ''}`}
          aria-label={label}
          {...listProps}
        >
          <thead>
            <tr>
              {visible.map((column) => (
                <Head key={column.id} column={column} look={look(column)} sort={sort} onSort={onSort} />
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row) => {
              const opens = onOpen && canOpen(row);
              const key = keyOf(row);
              return (
                <tr
                  key={key}
                  inert={gone.has(key)}
                  className={opens ? 'opens' : undefined}
                  aria-current={key === selected || undefined}
                  onClick={opens ? (event) => open(event, row) : undefined}
                >
                  {visible.map((column, at) => (
                    <td
                      key={column.id}
                      className={look(column)}
                      data-column={column.id}
                      data-row-name={
                        (buttonNameColumns ? buttonNameColumns.includes(column.id) : at === 0)
                          ? ''
                          : undefined
                      }
                    >
                      {opens && at === 0 ? (
                        <button type="button" className="web-link" onClick={() => onOpen(row)}>
                          {column.cell(row)}
                        </button>
                      ) : (
                        column.cell(row)
                      )}
                    </td>
                  ))}
                </tr>
              );
            })}
          </tbody>
          {foot && (
            <tfoot>
              <tr>
                {visible.map((column) => (
                  <td key={column.id} className={look(column)}>
                    {foot[column.id]}
                  </td>
                ))}
              </tr>
            </tfoot>
          )}
        </table>
        <span ref={end} />
      </div>
    </>
  );
}

interface HeadProps<Row> {
  column: Column<Row>;
  look?: string;
  sort?: TableSort;
  onSort?(sort: TableSort): void;
}

const orders = { asc: 'ascending', desc: 'descending' } as const;

function Head<Row>({
  column: { id, label, isButtons, sortValue, sortable },
  look,
  sort,
  onSort,
}: HeadProps<Row>) {
  if (isButtons || !(sortValue || sortable))
    return (
      <th scope="col" className={look}>
        {isButtons ? <span className="web-unseen">{label}</span> : label}
      </th>
    );
  const order = sort?.key === id ? orders[sort.direction] : 'none';
  return (
    <th scope="col" className={look} aria-sort={order}>
      <button
        type="button"
        className="web-sort"
        data-each-click=""
        onClick={() => onSort?.(nextSort(id, sort))}
      >
        {label}
        <Icon name="chevron" size={12} />
      </button>
    </th>
  );
}

function Rows<Row extends object>({
  label,
  rows,
  gone,
  listProps,
  end,
  keyOf,
  onOpen,
  canOpen = () => true,
  selected,
  buttonNameColumns,
  narrowRow: { title, sub, trail, button },
}: Shown<Row> & { narrowRow: NarrowRow<Row> }) {
  const text = (row: Row) => (
    <span className="set-text" data-row-name={buttonNameColumns && ''}>
      <span className="web-row-title" data-row-name={buttonNameColumns ? undefined : ''}>
        {title(row)}
      </span>
      {sub && <span className="panel-row-line">{sub(row)}</span>}
    </span>
  );
  return (
    <>
      <ul className="web-rows" aria-label={label} {...listProps}>
        {rows.map((row) => (
          <li
            key={keyOf(row)}
            inert={gone.has(keyOf(row))}
            aria-current={keyOf(row) === selected || undefined}
          >
            {onOpen && canOpen(row) ? (
              <button type="button" className="web-row" onClick={() => onOpen(row)}>
                {text(row)}
                {trail?.(row)}
              </button>
            ) : (
              <div className="web-row">
                {text(row)}
                {trail?.(row)}
              </div>
            )}
            {button?.(row)}
          </li>
        ))}
      </ul>
      <span ref={end} />
    </>
  );
}

function Cards<Row extends object>({
  label,
  columns,
  rows,
  gone,
  listProps,
  end,
  keyOf,
  selected,
  card,
}: Shown<Row>) {
  const [first, ...others] = columns;
  return (
    <>
      <ul className="ns-cards" aria-label={label} {...listProps}>
        {rows.map((row) => (
          <li
            key={keyOf(row)}
            inert={gone.has(keyOf(row))}
            className="web-card"
            aria-current={keyOf(row) === selected || undefined}
          >
            {card?.(row) ?? (
              <>
                <h2 data-row-name="">{first?.cell(row)}</h2>
                <dl>
                  {others
                    .filter(({ isButtons }) => !isButtons)
                    .map((column) => (
                      <div key={column.id}>
                        <dt>{column.label}</dt>
                        <dd>{column.cell(row)}</dd>
                      </div>
                    ))}
                </dl>
                {others
                  .filter(({ isButtons }) => isButtons)
                  .map((column) => (
                    <footer key={column.id}>{column.cell(row)}</footer>
                  ))}
              </>
            )}
          </li>
        ))}
      </ul>
      <span ref={end} />
    </>
  );
}
