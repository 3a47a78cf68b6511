// The fields of the brief, in which the owner says what slideshow to make. They are built once, updated from the brief,
// and only hidden while they have no effect, so that the owner's typing is never lost.
import { field, input, select } from '../elements.ts';
import type { LivePart } from '../live-part.ts';
import { chipGroup } from './chip-group.ts';
import type { Maker } from './maker.ts';
import type { Brief } from './records.ts';
import { isResearched, isStory, withContentStyle } from './rules.ts';

type KeyOf<Kind> = { [Key in keyof Brief]: Brief[Key] extends Kind ? Key : never }[keyof Brief];

export type BriefFields = ReturnType<typeof briefFields>;

export function briefFields(maker: Maker) {
  const { state } = maker;
  const updates: (() => unknown)[] = [];
  const brief = () => state.brief;

  function change(patch: Partial<Brief>) {
    Object.assign(state.brief, patch);
    maker.paint();
  }
  /** Stores the text at each keystroke. The rest of the view is painted only when the box becomes empty or filled. */
  function follow<Box extends HTMLInputElement | HTMLTextAreaElement>(box: Box, key: KeyOf<string>): Box {
    box.oninput = () => {
      const wasBlank = !brief()[key].trim();
      Object.assign(state.brief, { [key]: box.value });
      if (wasBlank !== !box.value.trim()) maker.paint();
      else maker.keep();
    };
    updates.push(() => box.value !== brief()[key] && (box.value = brief()[key]));
    return box;
  }
  function chips<Value extends string | boolean>(
    name: string,
    options: [Value, string][],
    isOn: (value: Value) => boolean,
    choose: (value: Value) => Partial<Brief>,
    isOff?: (value: Value) => boolean,
  ) {
    const group = chipGroup(name, options, (value) => change(choose(value)));
    updates.push(() => group.mark(isOn, isOff));
    return group.node;
  }

  return {
    maker,
    brief,
    change,
    /** Runs `update` at each paint. */
    whenPainted: (update: () => unknown) => void updates.push(update),
    update() {
      for (const one of updates) one();
    },

    hasPhotos: () => brief().photos.length > 0,
    isStory: () => isStory(brief().contentStyle),
    isResearched: () => isResearched(brief().contentStyle),

    /** Hides `node` while `isShown` is false. */
    shown<Node extends HTMLElement>(node: Node, isShown: () => boolean): Node {
      updates.push(() => (node.hidden = !isShown()));
      return node;
    },
    live({ node, update }: LivePart) {
      updates.push(update);
      return node;
    },
    follow,
    line(key: KeyOf<string>, name: string, maxLength: number, placeholder = '', attributes = {}) {
      const box = follow(input({ maxLength, placeholder, ...attributes }), key);
      return Object.assign(field(name, box), { box });
    },
    choice(key: KeyOf<string>, name: string, options: { value: string; label: string }[]) {
      const list = select(options, brief()[key]);
      list.onchange = () =>
        change(key === 'contentStyle' ? withContentStyle(brief(), list.value) : { [key]: list.value });
      updates.push(() => (list.value = brief()[key]));
      return Object.assign(field(name, list), { list });
    },
    chips,
    oneOf: (key: KeyOf<string>, name: string, options: [string, string][]) =>
      chips(
        name,
        options,
        (value) => brief()[key] === value,
        (value) => ({ [key]: value }),
      ),
  };
}
