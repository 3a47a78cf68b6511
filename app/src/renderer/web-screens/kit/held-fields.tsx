import type { ReactNode } from 'react';

interface Props {
  while: boolean;
  children: ReactNode;
}

/**
 * All that is entered in a form which closes or empties itself once it is sent: nothing is typed there meanwhile, to be
 * lost with it or to stand in the next one.
 */
export const HeldFields = ({ while: isSent, children }: Props) => (
  <fieldset className="held-fields" role="none" disabled={isSent}>
    {children}
  </fieldset>
);
