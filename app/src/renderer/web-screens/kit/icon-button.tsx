import type { ComponentProps } from 'react';
import { Icon } from './icon.tsx';

interface IconButtonProps extends ComponentProps<'button'> {
  label: string;
  icon: string;
  /** Whether the icon is mirrored in right-to-left languages. */
  turns?: boolean;
  small?: boolean;
}

/** A button with only an icon. Its name shows when the owner points at it. */
export const IconButton = ({ label, icon, turns, small, ...more }: IconButtonProps) => (
  <button
    type="button"
    className={small ? 'ghost tiny-btn' : 'ghost'}
    aria-label={label}
    data-tip={label}
    {...more}
  >
    <Icon name={icon} size={small ? 14 : 16} turns={turns} />
  </button>
);
