// Text on the clipboard without a page, on X11: it stays here and is handed to each program that asks for it.
import type { Desktop } from '../types.ts';
import { noClipboard } from './services.ts';
import { ask, type Display } from './x11.ts';

const [atom, string] = [4, 31]; // names that every X server knows by number
const [replace, append] = [0, 2] as const;
const pieceLength = 200_000; // a request holds at most 256 KB

interface Answer {
  type: number;
  unit: 8 | 32;
  data: Buffer;
}

export function openClipboard(display: Display): Desktop['clipboard'] {
  const { X, root, atoms } = display;
  const window = X.AllocID();
  X.CreateWindow(window, root, 0, 0, 1, 1);
  let answers = new Map<number, Answer>();

  X.on('event', (event) => {
    if (event.name !== 'SelectionRequest' || event.selection !== atoms.CLIPBOARD) return;
    const { requestor, selection, target, time } = event;
    const property = event.property || target; // old programs name none
    const answer = answers.get(target);
    if (answer) {
      const { type, unit, data } = answer;
      X.ChangeProperty(replace, requestor, property, type, unit, data.subarray(0, pieceLength));
      for (let at = pieceLength; at < data.length; at += pieceLength) {
        X.ChangeProperty(append, requestor, property, type, unit, data.subarray(at, at + pieceLength));
      }
    }
    const notice = {
      name: 'SelectionNotify',
      time,
      requestor,
      selection,
      target,
      property: answer ? property : 0,
    };
    X.SendEvent(requestor, false, 0, notice);
  });

  return {
    readText: noClipboard.readText,
    async writeText(text) {
      answers = answersFor(text, display);
      X.SetSelectionOwner(window, atoms.CLIPBOARD, 0);
      const owner = await ask<number>((answer) => X.GetSelectionOwner(atoms.CLIPBOARD, answer));
      if (owner !== window) throw new Error('Another program is holding the clipboard');
    },
  };
}

/** The text in each form that a program may ask for, and the list of these forms. */
function answersFor(text: string, { atoms }: Display): Map<number, Answer> {
  const utf8 = Buffer.from(text);
  const answers = new Map<number, Answer>([
    [atoms.UTF8_STRING, { type: atoms.UTF8_STRING, unit: 8, data: utf8 }],
    [atoms['text/plain;charset=utf-8'], { type: atoms['text/plain;charset=utf-8'], unit: 8, data: utf8 }],
  ]);
  const isLatin = !/[^\0-\xff]/.test(text);
  if (isLatin) answers.set(string, { type: string, unit: 8, data: Buffer.from(text, 'latin1') });
  const forms = Uint32Array.from([atoms.TARGETS, ...answers.keys()]);
  return answers.set(atoms.TARGETS, { type: atom, unit: 32, data: Buffer.from(forms.buffer) });
}
