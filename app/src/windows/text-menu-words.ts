import { currentLang, tm } from '../settings/main-words.ts';
import { writingDirection } from '../shared/languages.ts';

/** Of the menu that a right click on text opens, in the owner's language of this moment. */
export const textMenuWords = () => ({
  cut: tm('text_cut'),
  copy: tm('copy'),
  paste: tm('text_paste'),
  selectAll: tm('text_select_all'),
  copyLink: tm('share_copy'),
  direction: writingDirection(currentLang()),
});
