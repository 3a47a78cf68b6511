const LINE = 40;
/** The part of a page by which the page keys scroll. */
const PAGE = 0.875;

/**
 * Panels and screens open with the focus on their title, which isn't in the part that scrolls. The keys that scroll work
 * there too.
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
