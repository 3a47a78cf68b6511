const LINE = 40;
/** The part of the visible height that Page Up and Page Down scroll. */
const PAGE = 0.875;

/** Lets keys scroll from the title of a panel or screen, which has the focus first but doesn't scroll itself. */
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
