// The browser takes the page of a hidden window, and a view that has stepped aside, for pages in sight; only of a
// minimised window does it know better.
import type { ShellPage, ShellWindow } from '../shell/index.ts';

const markHidden = `Object.defineProperties(document, {
  hidden: { value: true, configurable: true },
  visibilityState: { value: 'hidden', configurable: true },
})`;
const unmark = 'delete document.hidden, delete document.visibilityState';

/**
 * Keeps `document.hidden` and its event true to `isSeen`, so that a page out of sight doesn't act as if it were seen.
 * The answer is called whenever that may have changed.
 */
export function visibilityTeller(page: ShellPage, isSeen: () => boolean): () => void {
  let told = true;
  function tell(seen: boolean) {
    if (seen === told) return;
    told = seen;
    const script = `${seen ? unmark : markHidden}; document.dispatchEvent(new Event('visibilitychange'))`;
    // a page that is gone or not there yet is told when it has loaded
    void page.run(script).catch(() => {});
  }
  page.on('document-ready', () => {
    told = true; // as every new document believes
    tell(isSeen());
  });
  return () => tell(isSeen());
}

/** For a window's own page. */
export function tellVisibility(window: ShellWindow) {
  const tell = visibilityTeller(window.page, () => window.isVisible() || window.isMinimised());
  window.on('hidden', tell);
  window.on('shown', tell);
}
