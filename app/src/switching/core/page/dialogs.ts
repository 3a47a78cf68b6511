/** Answers all questions of the page with "no", and removes those that hold up leaving it. */
export function swHardenDialogs(): true {
  try {
    window.confirm = () => false;
    window.alert = () => {};
    window.prompt = () => null;
    window.onbeforeunload = null;
    window.addEventListener('beforeunload', (event) => event.stopImmediatePropagation(), true);
  } catch {
    // the page has frozen them; the shell answers dialogs too
  }
  return true;
}
