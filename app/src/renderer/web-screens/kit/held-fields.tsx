import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { lockFields } from '../../controls/locked-form.ts';

interface Props {
  while: boolean;
  children: ReactNode;
}

/**
 * Put this around the fields of a form that closes or empties itself once it is sent. While the form is being sent, the
 * fields take no input, which would be lost or end up in the next form. The focus stays in its field.
 */
export function HeldFields({ while: isSent, children }: Props) {
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (isSent ? lockFields(box.current!) : undefined), [isSent]);
  return (
    <div ref={box} className="held-fields">
      {children}
    </div>
  );
}
