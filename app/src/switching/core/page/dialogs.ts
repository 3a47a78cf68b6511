/** Nothing that asks before it acts goes ahead, and no question holds up the way to the next screen. */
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
