// Tells pages whether they can be seen. The browser only notices minimised windows, not hidden windows and views.
import type { ShellPage, ShellWindow } from '../shell/index.ts';

const markHidden = `Object.defineProperties(document, {
  hidden: { value: true, configurable: true },
  visibilityState: { value: 'hidden', configurable: true },
})`;
const unmark = 'delete document.hidden, delete document.visibilityState';

/** Tells a page by `document.hidden` whether it can be seen. Call the returned function after each change. */
export function visibilityTeller(page: ShellPage, isSeen: () => boolean): () => void {
  let told = true;
  function tell(seen: boolean) {
    if (seen === told) return;
    told = seen;
    const script = `${seen ? unmark : markHidden}; document.dispatchEvent(new Event('visibilitychange'))`;
    // a failure is ignored: no page is loaded then, and "document-ready" will tell the next page
    void page.run(script).catch(() => {});
  }
  page.on('document-ready', () => {
    told = true; // a new document counts as visible at first
    tell(isSeen());
  });
  return () => tell(isSeen());
}

/** Tells a window's main page whether the window is hidden. The browser itself notices a minimised window. */
export function tellVisibility(window: ShellWindow) {
  const tell = visibilityTeller(window.page, () => window.isVisible() || window.isMinimised());
  window.on('hidden', tell);
  window.on('shown', tell);
}
