// What lies over the window: dialogs, sheets and menus, the top one last. They are seen by what they are (a native
// dialog, a prepared sheet, a popover), so none has to announce itself. Close one before taking it out of the page.
import { closeMenu } from '../../../controls/floating-menu.ts';
import { onSheet } from '../../../controls/sheets.ts';
import { FLOATING } from '../../../controls/top-layer.ts';
import { listeners } from '../../../shared/listeners.ts';

const changed = listeners();
let open: HTMLElement[] = [];

/** Told before the page is painted with the change. */
export const onOverlays = changed.add;

export const topOverlay = (): HTMLElement | undefined => standing().at(-1);

/** A dialog, a sheet or a menu. */
export const isOverlayOpen = () => standing().length > 0;

/** A dialog or a sheet; menus don't count. */
export const isDialogOpen = () => standing().some((overlay) => !overlay.matches(FLOATING));

/**
 * The owner is led elsewhere from outside the window: what lies over it closes as by Escape, but for a form they are
 * filling in. Resolves once the focus has been given back.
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
      // a sheet that covers only a screen lies within the window, not over it
      if (target instanceof HTMLElement && target.matches(`dialog:not(.sheet-cover > *), ${FLOATING}`))
        note(target, newState === 'open');
    },
    { capture: true },
  );
}

/** One that is taken out while open says nothing, so the page is watched for as long as any is open. */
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
