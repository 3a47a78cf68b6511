import { localize } from '../shared/localized-nodes.ts';
import { isUnderWay } from '../shared/under-way.ts';
import { t, type WordKey } from '../words/lookup.ts';
import { makeToggle } from './fields.ts';
import { oneWrite, sayWhy } from './one-write.ts';
import { secondClick } from './second-click.ts';

interface OnOff {
  toggle: HTMLElement;
  box: HTMLInputElement;
  /** Shows whether the setting is on. The switch is disabled until the first call. */
  show(isOn: boolean, options?: { locked?: boolean }): void;
}

interface Setting {
  name: WordKey;
  /** Saves the setting and returns whether it is on afterwards. If that isn't `isOn`, the change has failed. */
  write(isOn: boolean): Promise<boolean>;
  /** The warning shown at the first click when switching off; the second click switches off. */
  warnBeforeOff?: WordKey;
  /** The text for an unknown kind of failure. */
  fallback?: WordKey;
}

/** A switch that saves itself by `oneWrite`, and returns to its old state if that fails. */
export function onOff({ name, write, warnBeforeOff, fallback = 'set_not_saved' }: Setting): OnOff {
  const { toggle, box } = makeToggle(false);
  localize(box, () => t(name), 'ariaLabel');
  box.disabled = true;
  let inForce = false;

  const warning =
    warnBeforeOff && secondClick(box, (armed) => sayWhy(box, armed ? () => t(warnBeforeOff) : null));
  box.onclick = (click) => {
    if (isUnderWay(box) || (inForce && warning && !warning.confirms(click))) click.preventDefault();
  };
  box.onchange = async () => {
    const wanted = box.checked;
    async function change() {
      inForce = await write(wanted);
      if (inForce !== wanted) throw new Error('not_taken');
    }
    await oneWrite(box, change, { fallback });
    box.checked = inForce;
  };

  return {
    toggle,
    box,
    show(isOn, { locked = false } = {}) {
      inForce = isOn;
      box.disabled = locked;
      if (!isUnderWay(box)) box.checked = isOn;
      if (!isOn && warning) warning.disarm();
    },
  };
}
