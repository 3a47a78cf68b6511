// An element that covers the whole page, such as a sheet with its backdrop, belongs in the browser's top layer, where
// no `z-index` can put anything above it. `showModal()` does that for dialogs, but is slow on a large page;
// `raiseCover` is a cheaper way.

/** Selects menus and lists that float above the page, but not the other popovers: covers, toasts and the tooltip. */
export const FLOATING = '[popover]:not(.cover, [role=status], [role=tooltip])';

/** Dims the whole page with everything that is open on it, until `lowerCover` is called or the element is removed. */
export function raiseCover(cover: HTMLElement) {
  cover.classList.add('cover');
  cover.popover = 'manual';
  cover.showPopover();
}

export function lowerCover(cover: HTMLElement) {
  cover.hidePopover();
}
