interface SecondClick {
  /** Call it on each click: the first click shows the question and returns false, the second returns true. */
  confirms(click: MouseEvent): boolean;
  /** Asks for a second click. Use it if only the first click shows that a confirmation is needed. */
  arm(): void;
  disarm(): void;
  isArmed(): boolean;
}

/**
 * Makes a control ask before an action that can't be undone: the first click asks, the second click acts. `show` paints
 * the control with or without the question. Escape, or leaving the control, takes the question back. A double click
 * counts as one click.
 */
export function secondClick(control: HTMLElement, show: (armed: boolean) => void): SecondClick {
  let armed = false;
  function set(next: boolean) {
    if (armed === next) return;
    armed = next;
    control.toggleAttribute('data-armed', armed);
    show(armed);
  }

  // switching to another window triggers blur too, but the control stays the active element
  control.addEventListener('blur', () => document.activeElement !== control && set(false));
  control.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !armed) return;
    event.preventDefault();
    event.stopPropagation();
    set(false);
  });

  return {
    confirms(click) {
      if (armed && click.detail > 1) return false;
      set(!armed);
      return !armed;
    },
    arm: () => set(true),
    disarm: () => set(false),
    isArmed: () => armed,
  };
}
