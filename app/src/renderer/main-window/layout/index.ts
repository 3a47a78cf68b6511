import './notices.css';

export { previewLinksWith, startLinks } from './links.ts';
export { hideNotice, showNotice, type Notice } from './notices.ts';
export { stayAtEnd, type StayAtEnd } from './stay-at-end.ts';
