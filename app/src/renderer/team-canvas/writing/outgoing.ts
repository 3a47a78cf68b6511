// A message on its way out of a box: the ready action's words, the owner's own, and the files that go with them.
import type { CommandExtras } from '../page/routes.ts';
import { str } from '../page/text.ts';

/** One of an agent's common actions. */
export interface ReadyAction {
  label: string;
  /** Goes before the owner's own words. */
  prompt: string;
  icon?: string;
}

export interface Outgoing extends CommandExtras {
  text: string;
  /** What returns to the box when the message is refused. */
  own: string;
  act?: ReadyAction;
  hint?: { label: string; icon?: string };
}

const joined = (...parts: string[]) => parts.filter(Boolean).join('\n\n');

export function outgoing(typed: string, act?: ReadyAction): Outgoing {
  const own = str(typed);
  const text = joined(str(act?.prompt), own);
  return { text, own, act, langText: text, hint: act && { label: act.label, icon: act.icon } };
}

/** A file inside a message: its head at the start or after a blank line, then what was read in it. */
const fileHead =
  /(?:^|\n\n)(?:\u{1f4f7} Attached image \("([^"\n]*)"\) - auto description:|\[Attached video: "([^"\n]*)"\]|\u{1f4c4} Attached file \("([^"\n]*)"\) - the content:)(?=\n|$)/gu;

/** The owner's words of a message, else the names of its files. */
export function sayText(text: string): string {
  const files = [...text.matchAll(fileHead)];
  const words = (files[0] ? text.slice(0, files[0].index) : text).trim();
  return words || files.map(([, image, video, file]) => image ?? video ?? file).join(', ');
}
