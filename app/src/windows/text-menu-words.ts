import { currentLang, tm } from '../settings/main-words.ts';
import { writingDirection } from '../shared/languages.ts';

/** The words of the context menu for text, in the owner's present language. */
export const textMenuWords = () => ({
  cut: tm('text_cut'),
  copy: tm('copy'),
  paste: tm('text_paste'),
  selectAll: tm('text_select_all'),
  copyLink: tm('share_copy'),
  direction: writingDirection(currentLang()),
});
