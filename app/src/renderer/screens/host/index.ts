// What screens, and the parts that several screens share (`kits/`), import from this folder. Everything else that a
// screen needs is in its context.
export { takeFilesIn } from '../../controls/drop-zone.ts';
export { fill, h, setText, type Child } from '../../shared/h.ts';
export { readFailure } from '../../words/failure-sentences.ts';
export { fmtDate, fmtDay, IN_WORDS } from '../../words/relative-time.ts';
export type { ScreenName } from '../names.ts';
export type { Screen, ScreenContext } from './context.ts';
export { copyButton } from './copy-button.ts';
export { textWithoutSecret, errorText, type Fallback } from './failed-call.ts';
export { field, searchInput, whenSubmitted } from './field.ts';
export { unansweredText } from '../../words/failure-sentences.ts';
export { lifeOf, stepPause } from './life.ts';
export { loadedView, type LoadedView } from './loaded-view.ts';
export { badge, emptyNote, failNote, skeletons, waitingNote } from './marks.ts';
export { openAddress } from './open-address.ts';
export { asList, asNumber, asRecord, asText, isKeyOf, listIn, textList, texts } from './readers.ts';
export { drawsPath } from './paths.ts';
export { acrossBusinesses, openOrder } from './open-order.ts';
export { partOf } from './part.ts';
export { paymentPage, type PaymentPage, type Purchase } from './payment-page.ts';
export { readUpToDate } from '../../shared/changes-made.ts';
export { repaint } from './repaint.ts';
export { secretPanel, uncopiedSecrets, guardNewSecret } from './secret-panel.ts';
export type { GhostHandle, MountedScreen } from './screen.ts';
export { mayReplace } from '../../shared/unsaved-work.ts';
export { wordTable } from '../../words/word-table.ts';
