// What lies over the window: dialogs, sheets and menus, the top one last. They are recognised by their elements, so
// none has to register. Close an overlay before removing it from the page.
import { closeMenu } from '../../../controls/floating-menu.ts';
import { onSheet } from '../../../controls/sheets.ts';
import { FLOATING } from '../../../controls/top-layer.ts';
import { listeners } from '../../../shared/listeners.ts';

const changed = listeners();
let open: HTMLElement[] = [];

/** Adds a listener, called when an overlay has opened or closed, before the page is painted. */
export const onOverlays = changed.add;

export const topOverlay = (): HTMLElement | undefined => standing().at(-1);

/** True if a dialog, a sheet or a menu is open. */
export const isOverlayOpen = () => standing().length > 0;

/** True if a dialog or a sheet is open. Menus don't count. */
export const isDialogOpen = () => standing().some((overlay) => !overlay.matches(FLOATING));

/**
 * Closes what lies over the window, except dialogs with a form, which the owner may be filling in. Call this before
 * opening what a system notice or the tray menu leads to. Resolves once the focus has returned.
 */
export async function clearOverlays(): Promise<void> {
  const covering = standing().toReversed();
  if (!covering.length) return;
  closeMenu();
  for (const overlay of covering.filter(({ isConnected }) => isConnected)) {
    if (overlay.matches(FLOATING)) overlay.hidePopover();
    else if (!(overlay instanceof HTMLDialogElement))
      overlay.querySelector<HTMLElement>('[data-modal-close]')?.click();
    else if (!overlay.querySelector('form')) overlay.requestClose();
  }
  await new Promise((resolve) => setTimeout(resolve));
}

export function startOverlays() {
  onSheet(({ sheet, open }) => note(sheet, open));
  document.addEventListener(
    'beforetoggle',
    ({ target, newState }) => {
      // a sheet that covers only a screen is part of the window and doesn't count as an overlay
      if (target instanceof HTMLElement && target.matches(`dialog:not(.sheet-cover > *), ${FLOATING}`))
        note(target, newState === 'open');
    },
    { capture: true },
  );
}

/** An open overlay that is removed from the page sends no event, so the page is watched while any is open. */
let removals: MutationObserver | undefined;

function note(overlay: HTMLElement, isOpen: boolean) {
  open = standing().filter((other) => other !== overlay);
  if (isOpen) open.push(overlay);
  removals ??= new MutationObserver(() => {
    const gone = open.find((one) => !one.isConnected);
    if (gone) note(gone, false);
  });
  if (open.length) removals.observe(document.body, { childList: true, subtree: true });
  else removals.disconnect();
  queueMicrotask(() => changed.tell());
}

const standing = () => open.filter((overlay) => overlay.isConnected);
