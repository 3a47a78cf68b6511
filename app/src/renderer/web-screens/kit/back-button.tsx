import type { ComponentProps } from 'react';
import { Icon } from './icon.tsx';

/** A button that leads back to the list from which a page was opened. Give the button a text or an `aria-label`. */
export const BackButton = ({ children, ...rest }: ComponentProps<'button'>) => (
  <button type="button" className="ghost" {...rest}>
    <span className="web-back">
      <Icon name="chevron" turns />
    </span>
    {children}
  </button>
);
