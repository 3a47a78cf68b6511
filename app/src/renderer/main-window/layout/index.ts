import './floating-menu.css';
import './notices.css';

export { dragAs, takeDrops } from './dragging.ts';
export {
  closeMenu,
  menuButton,
  offerMenu,
  openMenu,
  type MenuEntry,
  type MenuItem,
} from './floating-menu.ts';
export { isHeld, unlessHeld } from './held-rows.ts';
export { previewLinksWith, startLinks } from './links.ts';
export { askName } from './name-field.ts';
export { hideNotice, showNotice, type Notice } from './notices.ts';
export { stayAtEnd, type StayAtEnd } from './stay-at-end.ts';
