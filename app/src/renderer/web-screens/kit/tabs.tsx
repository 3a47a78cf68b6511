import '../../controls/tabs.css';
import type { ReactNode } from 'react';
import { Link } from 'react-router';

export interface PlaceTab {
  id: string;
  label: ReactNode;
  /** The path of its place. */
  to: string;
}

/** The places of a screen, as links: each has its own path, and the way back leads from one to the other. */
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
