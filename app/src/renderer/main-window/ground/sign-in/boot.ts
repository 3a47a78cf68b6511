import { qv2 } from '../../../shared/qv2.ts';
import { applyI18n, refreshLocalizedNodes } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { detectLang, initLangPickers } from '../../../words/language-choice.ts';
import { loadWords, setLang } from '../../../words/lookup.ts';
import { showCard, showSignIn } from './card.ts';
import { openMainView } from './main-view.ts';
import { hideUnreachable, showUnreachable } from './unreachable.ts';

/** Finds out who is signed in and opens the right view. Called again while the platform can't be reached. */
export async function boot() {
  hideUnreachable();
  const asked = qv2.sessionState();
  asked.catch(() => {}); // reported below, once the words are loaded
  await speakOwnersLanguage();
  try {
    const session = await asked;
    if (session.connected) return await openMainView(session.user);
    if (session.unreachable) return showUnreachable(boot);
    showCard();
  } catch (failure) {
    showCard(() => friendlyError(failure));
  }
  showSignIn();
}

/** Loads the texts in the owner's language first, so that any later failure is reported in it. */
async function speakOwnersLanguage() {
  const lang = detectLang();
  await loadWords(lang);
  setLang(lang);
  applyI18n();
  refreshLocalizedNodes();
  initLangPickers();
}
