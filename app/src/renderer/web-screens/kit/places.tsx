import { createContext, useContext, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { Tabs, type PlaceTab } from './tabs.tsx';

const Slot = createContext<HTMLElement | null>(null);

interface PlacesProps {
  /** Names the row of tabs. */
  label: string;
  tabs: PlaceTab[];
  current: string;
  /** The place that is open. */
  children: ReactNode;
}

/** The frame of a screen with places of its own: their tabs, the open one's main buttons, and the place itself. */
export function Places({ label, tabs, current, children }: PlacesProps) {
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  return (
    <div className="ns-page wide">
      <div className="web-head">
        <Tabs label={label} items={tabs} current={current} />
        <div className="web-actions" ref={setSlot} />
      </div>
      <Slot value={slot}>{children}</Slot>
    </div>
  );
}

/** The main buttons of the open place, beside the tabs. */
export function HeaderActions({ children }: { children: ReactNode }) {
  const slot = useContext(Slot);
  return slot && createPortal(children, slot);
}
