// One of a few, as buttons of which one is pressed: a filter, a category, a view.
import { h } from '../shared/h.ts';

/** `build` makes the button of a choice. Nothing is pressed until `mark` is called. */
export function choiceButtons<Choice extends string>(
  group: { class: string; name: () => string },
  choices: readonly Choice[],
  build: (choice: Choice) => HTMLElement,
) {
  const buttons = choices.map(build);
  return {
    node: h('div', { class: group.class, role: 'group', ariaLabel: group.name }, buttons),
    mark(current: Choice) {
      for (const [at, button] of buttons.entries()) button.ariaPressed = String(choices[at] === current);
    },
  };
}
