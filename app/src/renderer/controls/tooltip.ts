// The page's one tooltip, for every element with `data-tip`.

const id = 'ui-tooltip';
const windowMargin = 8;
const gap = 7;

let tooltip: HTMLElement | undefined;
let owner: HTMLElement | undefined;

export function startTooltip() {
  const hideOn = (target: EventTarget, names: string[]) =>
    names.forEach((name) => target.addEventListener(name, hideTooltip, { capture: true, passive: true }));

  /** After a drop the browser reports the mouse where the drag began, until the mouse moves again. */
  let isMouseLost = false;
  const findMouse = ({ target }: Event) => {
    isMouseLost = false;
    showTooltip(tipped(target));
  };
  const loseMouse = () => {
    isMouseLost = true;
    document.addEventListener('pointermove', findMouse, { once: true });
  };
  document.addEventListener('dragstart', loseMouse, { capture: true });
  document.addEventListener('pointerover', (event) => {
    const entered = tipped(event.target);
    if (entered !== owner && !isMouseLost) showTooltip(entered);
  });
  document.addEventListener('pointerout', (event) => {
    if (owner && !owner.contains(event.relatedTarget as Node | null)) hideTooltip();
  });
  document.addEventListener('focusin', (event) => {
    // hides the tooltip after a click too: only a focus by the keyboard shows it again
    const byKeyboard = (event.target as Element).matches(':focus-visible');
    hideTooltip();
    // the tooltip waits: a closing popover returns the focus at a moment when no other popover can open
    if (byKeyboard)
      setTimeout(() => event.target === document.activeElement && showTooltip(tipped(event.target)));
  });
  hideOn(document, ['focusout', 'pointerdown', 'scroll']);
  hideOn(window, ['resize', 'desktop-language-change']);
  window.addEventListener('keydown', (event) => event.key === 'Escape' && hideTooltip(), { capture: true });
}

const tipped = (target: EventTarget | null) =>
  (target as Element | null)?.closest<HTMLElement>('[data-tip]') ?? undefined;

function showTooltip(next: HTMLElement | undefined) {
  hideTooltip();
  const text = next?.dataset.tip;
  if (!next || !text || !next.checkVisibility()) return;
  if (next.ariaHasPopup && next.ariaExpanded === 'true') return; // the tooltip would cover what the button opened
  owner = next;
  tooltip ??= makeTooltip();
  tooltip.textContent = text;
  tooltip.style.translate = '';
  tooltip.hidden = false;
  tooltip.showPopover();
  place(tooltip, next);
  describe(next, (ids) => [...ids, id]);
}

function hideTooltip() {
  if (!owner || !tooltip) return;
  if (tooltip.matches(':popover-open')) tooltip.hidePopover();
  tooltip.hidden = true;
  describe(owner, (ids) => ids);
  owner = undefined;
}

/** The tooltip is a popover, so that no scrolling box cuts it off. */
function makeTooltip() {
  const element = document.createElement('div');
  element.id = id;
  element.className = 'ui-tooltip';
  element.role = 'tooltip';
  element.popover = 'manual';
  document.body.append(element);
  return element;
}

/** Centres the tooltip below its control, or above if there is no room or the control is inside `data-tips-above`. */
function place(element: HTMLElement, beside: HTMLElement) {
  const own = element.getBoundingClientRect();
  const at = beside.getBoundingClientRect();
  const x = Math.min(at.x + at.width / 2 - own.width / 2, innerWidth - own.width - windowMargin);
  const below = at.bottom + gap;
  const fits = below + own.height + windowMargin <= innerHeight && !beside.closest('[data-tips-above]');
  const y = fits ? below : at.top - gap - own.height;
  element.style.translate = `${Math.max(x, windowMargin) - own.x}px ${Math.max(y, windowMargin) - own.y}px`;
}

/** Changes only the tooltip's id in `aria-describedby`; other ids stay. */
function describe(element: HTMLElement, change: (otherIds: string[]) => string[]) {
  const others = (element.getAttribute('aria-describedby') ?? '')
    .split(/\s+/)
    .filter((one) => one && one !== id);
  const ids = change(others);
  if (ids.length) element.setAttribute('aria-describedby', ids.join(' '));
  else element.removeAttribute('aria-describedby');
}
