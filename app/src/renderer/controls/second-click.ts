export interface SecondClick {
  /** For the control's click. The first arms it and answers false; the next disarms it and answers true. */
  confirms(click: MouseEvent): boolean;
  /** For a control that learns only from an answer that it has to ask. */
  arm(): void;
  disarm(): void;
  isArmed(): boolean;
}

/**
 * For what can't be taken back: the first click says what will happen, the second does it. `show` paints either step.
 * Escape or leaving the control returns to the first, and a double click counts as one.
 */
export function secondClick(control: HTMLElement, show: (armed: boolean) => void): SecondClick {
  let armed = false;
  function set(next: boolean) {
    if (armed === next) return;
    armed = next;
    control.toggleAttribute('data-armed', armed);
    show(armed);
  }

  // a control keeps the focus while the whole window is left
  control.addEventListener('blur', () => document.activeElement !== control && set(false));
  control.addEventListener('keydown', (event) => {
    // a key that is held down would click twice
    if (event.key === 'Enter' && event.repeat) event.preventDefault();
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
