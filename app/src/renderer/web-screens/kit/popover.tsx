import { useId, useLayoutEffect, useState, type ComponentProps, type ReactNode } from 'react';

interface PopoverProps extends Omit<ComponentProps<'button'>, 'children'> {
  /** What stands on the button. */
  face: ReactNode;
  /** Named like the button. It is drawn while it is open; `close` closes it. */
  children(close: () => void): ReactNode;
}

/** A button, and what opens under it with the focus, until a click elsewhere or Escape. */
export function Popover({ face, children, ...rest }: PopoverProps) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const [box, setBox] = useState<HTMLElement | null>(null);
  useLayoutEffect(() => {
    if (isOpen)
      box?.querySelector<HTMLElement>('a[href], :is(button, input, select, textarea):enabled')?.focus();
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
        onToggle={({ newState }) => setOpen(newState === 'open')}
      >
        {isOpen && children(() => box?.hidePopover())}
      </div>
    </>
  );
}
