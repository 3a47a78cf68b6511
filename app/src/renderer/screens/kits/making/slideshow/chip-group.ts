// Buttons for choices, under a heading. The caller marks which of them are pressed.
import { h } from '../../../host/index.ts';

export function chipGroup<Value extends string | number | boolean>(
  name: string,
  options: readonly (readonly [Value, string])[],
  press: (value: Value) => unknown,
) {
  const buttons = options.map(([value, label]) =>
    h('button.ss-chip', { type: 'button', onclick: () => press(value) }, label),
  );
  return {
    node: h('.ns-stack', h('h4', name), h('.ss-chips', { role: 'group', ariaLabel: name }, buttons)),
    mark(isOn: (value: Value) => boolean, isOff: (value: Value) => boolean = () => false) {
      for (const [at, [value]] of options.entries()) {
        buttons[at]!.ariaPressed = String(isOn(value));
        buttons[at]!.disabled = isOff(value);
      }
    },
  };
}
