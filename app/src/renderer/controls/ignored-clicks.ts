import { ARM_DELAY_MS } from '../../shared/records/approval.ts';

const ends = new WeakMap<HTMLElement, ReturnType<typeof setTimeout>>();

/**
 * Ignores clicks on the buttons and options within `box` for a moment. Call it when these move without the owner's
 * doing: another one may have come under the pointer just before the owner clicks.
 */
export function ignoreClicksBriefly(box: HTMLElement) {
  box.dataset.ignoresClicks = ''; // `buttons.css` does the rest
  clearTimeout(ends.get(box));
  ends.set(
    box,
    setTimeout(() => delete box.dataset.ignoresClicks, ARM_DELAY_MS),
  );
}
