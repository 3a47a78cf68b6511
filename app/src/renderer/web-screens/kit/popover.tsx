import { useId, useLayoutEffect, useState, type ComponentProps, type ReactNode } from 'react';
import { flushSync } from 'react-dom';

interface PopoverProps extends Omit<ComponentProps<'button'>, 'children'> {
  /** What the button shows. */
  face: ReactNode;
  /** The content of the popover, drawn only while it is open. `close` closes it. */
  children(close: () => void): ReactNode;
}

/** A button that opens a popover below it. The popover takes the focus, and closes on Escape or a click outside. */
export function Popover({ face, children, ...rest }: PopoverProps) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const [box, setBox] = useState<HTMLElement | null>(null);
  // The content is drawn just before the opening, which then gives the focus to the marked control. The event after the
  // opening comes later than the keys of somebody who types on at once.
  useLayoutEffect(() => {
    const first = box?.querySelector<HTMLElement>('a[href], :is(button, input, select, textarea):enabled');
    if (isOpen && first) first.autofocus = true;
  }, [isOpen, box]);
  return (
    <>
      <button type="button" {...rest} popoverTarget={id} aria-expanded={isOpen}>
        {face}
      </button>
      <div
        id={id}
        ref={setBox}
        popover="auto"
        className="web-popover"
        onBeforeToggle={({ newState }) => newState === 'open' && flushSync(() => setOpen(true))}
        onToggle={({ newState }) => setOpen(newState === 'open')}
      >
        {isOpen && children(() => box?.hidePopover())}
      </div>
    </>
  );
}
