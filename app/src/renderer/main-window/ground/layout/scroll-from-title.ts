const LINE = 40;
/** The part of the visible height that Page Up and Page Down scroll. */
const PAGE = 0.875;

/**
 * Lets the keys that scroll work on the title of a panel or screen too. The title has the focus when the view opens,
 * but isn't in the part that scrolls.
 */
export function scrollFromTitle(title: HTMLElement) {
  title.addEventListener('keydown', (event) => {
    const content = title.closest('header')?.nextElementSibling;
    if (!content || event.ctrlKey || event.altKey || event.metaKey) return;
    const page = content.clientHeight * PAGE;
    const distances: Record<string, number> = {
      ArrowDown: LINE,
      ArrowUp: -LINE,
      PageDown: page,
      PageUp: -page,
      ' ': event.shiftKey ? -page : page,
      End: content.scrollHeight,
      Home: -content.scrollHeight,
    };
    const top = distances[event.key];
    if (top === undefined) return;
    event.preventDefault();
    content.scrollBy({ top });
  });
}
