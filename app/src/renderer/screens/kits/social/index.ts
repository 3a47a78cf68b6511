// What the screens for social networks share: the networks and how they look, uploads in pieces, and a few texts.
import './social.css';

export { backChevron, forwardChevron, icon } from './icons.ts';
export { accountLine, accountPicture, businessDot, networkTile, type SocialAccount } from './marks.ts';
export { endingOf, mediaKind, type MediaKind } from './media-kind.ts';
export { networkLabel } from '../../../shared/network-names.ts';
export { businessColor, networkIds } from './networks.ts';
export { failureText, formatSeconds, formatTime, pickLanguage, problemText } from './texts.ts';
export { uploadVersion } from './upload.ts';
