// What screens and kits import of the host. All else comes in a screen's context.
export { takeFilesIn } from '../../controls/drop-zone.ts';
export { fill, h, type Child } from '../../shared/h.ts';
export { readFailure } from '../../words/failure-sentences.ts';
export { fmtDate } from '../../words/relative-time.ts';
export type { ScreenName } from '../names.ts';
export type { Screen, ScreenContext } from './context.ts';
export { errorText } from './failed-call.ts';
export { lifeOf } from './life.ts';
export { loadedView, type LoadedView } from './loaded-view.ts';
export { badge, emptyNote, skeletons } from './marks.ts';
export { openAddress } from './open-address.ts';
export { asList, asNumber, asRecord, asText, listIn, texts } from './readers.ts';
export { drawsPath } from './paths.ts';
export { partOf } from './part.ts';
export { repaint } from './repaint.ts';
export type { GhostHandle, MountedScreen } from './screen.ts';
export { unsavedText } from './unsaved-text.ts';
export { wordTable } from '../../words/word-table.ts';
