import { createContext, useContext, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useNavigate } from 'react-router';
import { useWideScreen } from './box-width.ts';
import { useOwnPosition } from './own-position.ts';
import { Chooser, Tabs, type PlaceTab } from './tabs.tsx';

const Slot = createContext<HTMLElement | null>(null);

interface PlacesProps {
  /** The name of the row of tabs, for screen readers. */
  label: string;
  tabs: PlaceTab[];
  current: string;
  /** Identifies what the open tab shows, such as a record by its id. Each has a scroll position of its own. */
  part?: string;
  /** If the screen is narrower than this, in pixels, the tabs become a select, so their labels must be plain text. */
  foldsUnder?: number;
  /** Buttons at the end of the row, the same on every tab. */
  tools?: ReactNode;
  /** The content of the open tab. */
  children: ReactNode;
}

/** The frame of a screen with tabs: the tabs, the main buttons of the open tab, and the tab's content. */
export function Places({ label, tabs, current, part = '', foldsUnder = 0, tools, children }: PlacesProps) {
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  const isWide = useWideScreen(foldsUnder);
  const navigate = useNavigate();
  useOwnPosition(`${current} ${part}`);
  return (
    <div className="ns-page wide">
      <div className="web-head">
        {!isWide ? (
          <Chooser
            label={label}
            items={tabs}
            current={current}
            onChange={(next) => void navigate(tabs.find(({ id }) => id === next)?.to ?? '')}
          />
        ) : (
          <Tabs label={label} items={tabs} current={current} />
        )}
        <div className="web-actions" ref={setSlot} />
        {tools && <div className="web-tools">{tools}</div>}
      </div>
      <Slot value={slot}>{children}</Slot>
    </div>
  );
}

/** The main buttons of the open tab, which are shown beside the tabs. */
export function HeaderActions({ children }: { children: ReactNode }) {
  const slot = useContext(Slot);
  return slot && createPortal(children, slot);
}
