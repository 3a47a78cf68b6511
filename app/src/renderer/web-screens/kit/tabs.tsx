import '../../controls/tabs.css';
import type { KeyboardEvent, ReactNode } from 'react';
import { Link } from 'react-router';
import { useI18n } from '../runtime/index.ts';
import { useWideScreen } from './box-width.ts';
import { Options } from './options.tsx';

export interface PlaceTab {
  id: string;
  label: ReactNode;
  /** The path that the tab opens. */
  to: string;
}

/** The tabs of a screen. They are links with paths of their own, so "back" leads to the previous tab. */
export const Tabs = ({ label, items, current }: { label: string; items: PlaceTab[]; current: string }) => (
  <nav className="ns-tabs" aria-label={label}>
    {items.map((item) => (
      <Link
        key={item.id}
        to={item.to}
        className="ns-tab"
        data-tab={item.id}
        aria-current={item.id === current ? 'page' : undefined}
      >
        {item.label}
      </Link>
    ))}
  </nav>
);

interface ChooserProps<Id extends string> {
  label: string;
  items: { id: Id; label: ReactNode }[];
  current: Id;
  onChange(id: Id): void;
}

/** A select that replaces tabs where there is no room for them. */
export const Chooser = <Id extends string>({ label, items, current, onChange }: ChooserProps<Id>) => (
  <select
    className="web-places"
    aria-label={label}
    value={current}
    onChange={({ target }) => onChange(target.value as Id)}
  >
    <Options of={items.map((item) => [item.id, item.label])} />
  </select>
);

interface TabListProps<Id extends string> extends ChooserProps<Id> {
  /** Below this width the tabs become a select, so their labels must be plain text. */
  foldsUnder?: number;
  /** The element id of the panel that a tab shows. */
  panelId?(id: Id): string;
}

/** Tabs within a page. They have no paths: the parent keeps which tab is open. */
export function TabList<Id extends string>({
  label,
  items,
  current,
  onChange,
  foldsUnder = 0,
  panelId,
}: TabListProps<Id>) {
  const { isRTL } = useI18n();
  const isWide = useWideScreen(foldsUnder);
  if (foldsUnder && !isWide)
    return <Chooser label={label} items={items} current={current} onChange={onChange} />;
  // if no tab is open, the keyboard reaches the first tab
  const reached = items.some(({ id }) => id === current) ? current : items[0]?.id;
  function press(event: KeyboardEvent<HTMLElement>) {
    const at = items.findIndex(({ id }) => id === reached);
    const steps: Record<string, number> = {
      ArrowRight: isRTL ? at - 1 : at + 1,
      ArrowLeft: isRTL ? at + 1 : at - 1,
      Home: 0,
      End: items.length - 1,
    };
    const next = steps[event.key];
    if (next === undefined) return;
    event.preventDefault();
    const { id } = items.at(next % items.length)!;
    onChange(id);
    event.currentTarget.querySelector<HTMLElement>(`[data-tab="${id}"]`)?.focus();
  }
  return (
    <div className="ns-tabs" role="tablist" aria-label={label} onKeyDown={press}>
      {items.map((item) => (
        <button
          key={item.id}
          type="button"
          role="tab"
          className="ns-tab"
          data-tab={item.id}
          aria-selected={item.id === current}
          aria-controls={item.id === current ? panelId?.(item.id) : undefined}
          tabIndex={item.id === reached ? 0 : -1}
          onClick={() => onChange(item.id)}
        >
          {item.label}
        </button>
      ))}
    </div>
  );
}
