import { startTransition, useEffect, useState, type MouseEvent, type ReactNode } from 'react';
import { useWideScreen } from './box-width.ts';

export interface Column<Row> {
  id: string;
  label: ReactNode;
  cell(row: Row): ReactNode;
  /** A number: at the end, with figures of one width. */
  num?: boolean;
  /** Buttons: at the end, as narrow as they are, under a name that only screen readers hear. */
  act?: boolean;
  /** The parts of the cell stand one below the other. */
  stack?: boolean;
}

/** The same row in a narrow screen. */
export interface PhoneRow<Row> {
  title(row: Row): ReactNode;
  sub?(row: Row): ReactNode;
  /** A short value or a button at the end. */
  trail?(row: Row): ReactNode;
}

interface TableProps<Row> {
  /** For screen readers. */
  label: string;
  columns: Column<Row>[];
  rows: Row[];
  /** Its `id` where nothing else is given. */
  rowKey?(row: Row): string;
  /** A click anywhere in the row opens it, and from the keyboard its first cell does. */
  onOpen?(row: Row): void;
  /** Which rows open; all where nothing is given. */
  canOpen?(row: Row): boolean;
  /** Without it a narrow screen scrolls the table sideways. */
  phone?: PhoneRow<Row>;
  /** Under the columns, by their ids. */
  foot?: Record<string, ReactNode>;
  dense?: boolean;
}

const OWN_WORK = 'a, button, input, select, textarea, label';

/** More than any window shows at once. */
const FIRST_ROWS = 50;

export function Table<Row extends object>(props: TableProps<Row>) {
  const isWide = useWideScreen();
  const rows = useFirstRowsFirst(props.rows);
  return isWide || !props.phone ? (
    <Columns {...props} rows={rows} />
  ) : (
    <Rows {...props} rows={rows} phone={props.phone} />
  );
}

/** A long table stands at once; what lies below the window follows after its first paint. */
function useFirstRowsFirst<Row>(rows: Row[]): Row[] {
  const [isWhole, setWhole] = useState(rows.length <= FIRST_ROWS);
  useEffect(() => {
    const frame = requestAnimationFrame(() => setTimeout(() => startTransition(() => setWhole(true))));
    return () => cancelAnimationFrame(frame);
  }, []);
  return isWhole ? rows : rows.slice(0, FIRST_ROWS);
}

const idOf = (row: object) => String((row as { id?: unknown }).id);

function Columns<Row extends object>({
  label,
  columns,
  rows,
  rowKey = idOf,
  onOpen,
  canOpen = () => true,
  foot,
  dense,
}: TableProps<Row>) {
  const look = ({ num, act, stack }: Column<Row>) =>
    [num && 'num', act && 'act', stack && 'stack'].filter(Boolean).join(' ') || undefined;
  const open = (event: MouseEvent, row: Row) => {
    const control = (event.target as Element).closest(OWN_WORK);
    if (!control || !event.currentTarget.contains(control)) onOpen?.(row);
  };
  return (
    <div className="web-table-box">
      <table className={dense ? 'web-table dense' : 'web-table'} aria-label={label}>
        <thead>
          <tr>
            {columns.map((column) => (
              <th key={column.id} scope="col" className={look(column)}>
                {column.act ? <span className="web-unseen">{column.label}</span> : column.label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row) => {
            const opens = onOpen && canOpen(row);
            return (
              <tr
                key={rowKey(row)}
                className={opens ? 'opens' : undefined}
                onClick={opens ? (event) => open(event, row) : undefined}
              >
                {columns.map((column, at) => (
                  <td key={column.id} className={look(column)}>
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
              {columns.map((column) => (
                <td key={column.id} className={look(column)}>
                  {foot[column.id]}
                </td>
              ))}
            </tr>
          </tfoot>
        )}
      </table>
    </div>
  );
}

function Rows<Row extends object>({
  label,
  rows,
  rowKey = idOf,
  onOpen,
  canOpen = () => true,
  phone: { title, sub, trail },
}: TableProps<Row> & { phone: PhoneRow<Row> }) {
  const text = (row: Row) => (
    <span className="set-text">
      <span className="web-row-title">{title(row)}</span>
      {sub && <span className="panel-row-line">{sub(row)}</span>}
    </span>
  );
  return (
    <ul className="web-rows" aria-label={label}>
      {rows.map((row) => (
        <li key={rowKey(row)}>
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
        </li>
      ))}
    </ul>
  );
}
