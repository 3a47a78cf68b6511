/** Answers all questions of the page with "no", and lets the crawler leave the page. */
export function swHardenDialogs(): true {
  try {
    window.confirm = () => false;
    window.alert = () => {};
    window.prompt = () => null;
    window.onbeforeunload = null;
    window.addEventListener('beforeunload', (event) => event.stopImmediatePropagation(), true);
  } catch {
    // the page has made its dialog functions unchangeable, but `seal.ts` answers dialogs too
  }
  return true;
}
