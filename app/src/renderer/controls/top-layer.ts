// Whatever is modal stands in the browser's top layer, where no `z-index` of a panel or a screen can cover it.
// `showModal()` puts a dialog there. A cover that must spare the page that call's cost gets there by this.

/** A menu or a list that floats above the page. Covers, toasts and the tooltip are popovers too, but aren't these. */
export const FLOATING = '[popover]:not(.cover, [role=status], [role=tooltip])';

/** Dims the whole page and lies above all that is open so far. It leaves the top layer with the page, or by `lowerCover`. */
export function raiseCover(cover: HTMLElement) {
  cover.classList.add('cover');
  cover.popover = 'manual';
  cover.showPopover();
}

export function lowerCover(cover: HTMLElement) {
  cover.hidePopover();
}
