import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { holdFields } from '../../controls/held-form.ts';

interface Props {
  while: boolean;
  children: ReactNode;
}

/**
 * All that is entered in a form which closes or empties itself once it is sent: nothing is typed or chosen there meanwhile,
 * to be lost with it or to stand in the next one. The focus stays in its field.
 */
export function HeldFields({ while: isSent, children }: Props) {
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (isSent ? holdFields(box.current!) : undefined), [isSent]);
  return (
    <div ref={box} className="held-fields">
      {children}
    </div>
  );
}
