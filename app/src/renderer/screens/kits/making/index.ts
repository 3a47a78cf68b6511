// What the screens for making pictures, videos and apps share: calls to the platform, elements and words. Calls and
// dialogs are in a screen's context, because they end when the owner leaves the screen.
//
// `export const { words, mount } = screen({ … })` makes such a screen. Its context has `get`, `post`, `upload`,
// `binary`, `stream` and `picture`, whose refusals have `status` and `data`; the ordinary context is `ctx.host`.
// `mountLate` is for a tab that is loaded when it is first shown.
import './making.css';

export { APP_KEY, openInAppBuilder } from './app-to-open.ts';
export { toast } from '../../../controls/toast.ts';
export { errorText, fill, setText, type Child } from '../../host/index.ts';
export { makingPart, screen, type MakingContext } from './context.ts';
export {
  append,
  button,
  errorNote,
  field,
  h,
  icon,
  input,
  note,
  select,
  tabs,
  textarea,
  toggle,
} from './elements.ts';
export { copyAndTell, download, pickFiles, when } from './files.ts';
export { clampCount, creditsLeft, detailText, newId, refusalOf, rest } from './generation.ts';
export { languageOf, languageSelect, windowLanguage } from './languages.ts';
export { mountLate } from './late-view.ts';
export { livePart } from './live-part.ts';
export { picturesDialog } from './picture-dialog.ts';
export { qs, type Stream } from './platform-calls.ts';
export { isValidSegment, lengthOf, LONGEST_SAMPLE, SHORTEST_SAMPLE, type Segment } from './recordings.ts';
export { outcomeLine } from './told-line.ts';
export { makingWords } from './words.ts';
