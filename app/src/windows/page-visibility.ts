// The browser takes the page of a hidden window for one in sight; only of a minimised window does it know better.
import type { ShellWindow } from '../shell/index.ts';

const markHidden = `Object.defineProperties(document, {
  hidden: { value: true, configurable: true },
  visibilityState: { value: 'hidden', configurable: true },
})`;
const unmark = 'delete document.hidden, delete document.visibilityState';

/** Keeps `document.hidden` and its event true to the window, so that a page in the tray doesn't act as if it were seen. */
export function tellVisibility(window: ShellWindow) {
  const tell = (script: string) =>
    // a page that is gone or not there yet is told when it has loaded
    void window.page.run(`${script}; document.dispatchEvent(new Event('visibilitychange'))`).catch(() => {});
  window.on('hidden', () => tell(markHidden));
  window.on('shown', () => tell(unmark));
  window.page.on('document-ready', () => window.isVisible() || window.isMinimised() || tell(markHidden));
}
