// A choice between a few options, as a row of buttons with the current one pressed: a filter, a category, a view.
import { h } from '../shared/h.ts';

/** Builds a button for each choice with `build`. No button is pressed until `mark` is called. */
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
