// Which columns the owner wants to see in each table. The platform stores this choice for the account.
import { createContext, useContext, type ReactNode } from 'react';
import { withOrWithout } from '../../shared/with-or-without.ts';
import { useI18n, useRead } from '../runtime/index.ts';
import { useWideScreen } from './box-width.ts';
import { Icon } from './icon.tsx';
import { useOneAction } from './one-action.ts';
import { Popover } from './popover.tsx';

/** The ids of the chosen columns, by table id. */
export type ColumnViews = Record<string, string[]>;

interface ColumnPreferences {
  views: ColumnViews;
  isLoaded: boolean;
  isSaving: boolean;
  hasFailed: boolean;
  save(tableId: string, columns: string[]): void;
}

interface ChosenColumn {
  id: string;
  label: ReactNode;
  isButtons?: boolean;
  required?: boolean;
  defaultHidden?: boolean;
}

const Preferences = createContext<ColumnPreferences | undefined>(undefined);

interface ProviderProps {
  load(): Promise<ColumnViews>;
  save(tableId: string, columns: string[]): Promise<unknown>;
  children: ReactNode;
}

/** Put this around all tables of a screen. Until the saved choice has loaded, they show their usual columns. */
export function ColumnPreferencesProvider({ load, save, children }: ProviderProps) {
  const read = useRead('columns', load);
  const { busy, error, run } = useOneAction();
  const views = read.data ?? {};

  return (
    <Preferences
      value={{
        views,
        isLoaded: !!read.data,
        isSaving: busy,
        hasFailed: !!error || read.error !== undefined,
        save: (tableId, columns) =>
          void run(async () => {
            await save(tableId, columns);
            read.put({ ...views, [tableId]: columns });
          }),
      }}
    >
      {children}
    </Preferences>
  );
}

const isFixed = (column: ChosenColumn, at: number) => at === 0 || !!column.isButtons || !!column.required;

/** The columns to show, in their given order. */
export function useVisibleColumns<Column extends ChosenColumn>(tableId: string, columns: Column[]): Column[] {
  const { selected } = useChoice(tableId, columns);
  return columns.filter((column, at) => isFixed(column, at) || selected.includes(column.id));
}

function useChoice(tableId: string, columns: ChosenColumn[]) {
  const preferences = useContext(Preferences);
  const defaults = columns.filter(({ defaultHidden }) => !defaultHidden).map(({ id }) => id);
  return { selected: preferences?.views[tableId] ?? defaults, defaults, preferences };
}

interface PickerProps {
  tableId: string;
  columns: ChosenColumn[];
  /** Columns that this table lacks while it lists other rows, such as drafts. The owner's choice of these is kept. */
  absentColumns?: string[];
  /** The screen's width in pixels from which the table has columns: the same as the table's own `columnsFrom`. */
  columnsFrom?: number;
}

/** Chooses columns, in the toolbar of the `Table` with the same `tableId`. Hidden where there is no room for them. */
export function ColumnsPicker({ tableId, columns, absentColumns = [], columnsFrom }: PickerProps) {
  const { say } = useI18n();
  const isWide = useWideScreen(columnsFrom);
  const { selected, defaults, preferences } = useChoice(tableId, columns);
  if (!preferences || !isWide) return null;
  const { isLoaded, isSaving, hasFailed, views, save } = preferences;
  const others = absentColumns.filter((id) => views[tableId]?.includes(id) ?? true);
  const choose = (ids: string[]) => save(tableId, [...new Set([...ids, ...others])]);
  const isHeld = !isLoaded || isSaving;
  const state = hasFailed
    ? say('Preferences unavailable. Refresh and retry.')
    : isSaving
      ? say('Saving…')
      : isLoaded
        ? say('Saved to your account')
        : say('Loading…');
  return (
    <Popover
      className="ghost"
      face={
        <>
          <Icon name="list" size={14} />
          {say('Columns')}
        </>
      }
    >
      {() => (
        <>
          <ul className="web-checks" aria-label={say('Columns')}>
            {columns.map((column, at) => (
              <li key={column.id}>
                <label>
                  <input
                    type="checkbox"
                    checked={isFixed(column, at) || selected.includes(column.id)}
                    disabled={isHeld || isFixed(column, at)}
                    onChange={({ target }) => choose(withOrWithout(selected, column.id, target.checked))}
                  />
                  {column.label}
                </label>
              </li>
            ))}
          </ul>
          <footer>
            <span role="status">{state}</span>
            <button
              type="button"
              className="ghost tiny-btn"
              disabled={isHeld}
              onClick={() => choose(defaults)}
            >
              {say('Reset columns')}
            </button>
          </footer>
        </>
      )}
    </Popover>
  );
}
