import { createContext, useContext, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useNavigate } from 'react-router';
import { useWideScreen } from './box-width.ts';
import { useOwnPosition } from './own-position.ts';
import { Chooser, Tabs, type PlaceTab } from './tabs.tsx';

const Slot = createContext<HTMLElement | null>(null);

interface PlacesProps {
  /** Names the row of tabs. */
  label: string;
  tabs: PlaceTab[];
  current: string;
  /** What is open within the current one, where that takes all its room. */
  part?: string;
  /** The width under which the tabs become one chooser, so that their labels are plain text. */
  foldsUnder?: number;
  /** At the end of the row, in every place. */
  tools?: ReactNode;
  /** The place that is open. */
  children: ReactNode;
}

/** The frame of a screen with places of its own: their tabs, the open one's main buttons, and the place itself. */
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

/** The main buttons of the open place, beside the tabs. */
export function HeaderActions({ children }: { children: ReactNode }) {
  const slot = useContext(Slot);
  return slot && createPortal(children, slot);
}
