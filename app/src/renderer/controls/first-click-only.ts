/** For a button of a row that goes with its click: the second half of a double click would meet the row that has moved up. */
export function firstClickOnly<Control extends HTMLElement>(control: Control): Control {
  control.addEventListener('click', (click) => click.detail > 1 && drop(click), true);
  return control;
}

/**
 * The same for each main or dangerous button of the page: what stands under the pointer by then may be the next step, the
 * next row or the answer to a question that the first click has asked. And a key that is held down presses once.
 */
export function startFirstClicks() {
  const target = (event: Event) => event.target as Element;
  const options = { capture: true };
  window.addEventListener(
    'click',
    (click) =>
      void (click.detail > 1 && target(click).closest('button.primary, button.danger') && drop(click)),
    options,
  );
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.repeat && event.key === 'Enter' && target(event).matches('button, input'))
        event.preventDefault();
    },
    options,
  );
}

function drop(click: MouseEvent) {
  click.preventDefault();
  click.stopImmediatePropagation();
}
