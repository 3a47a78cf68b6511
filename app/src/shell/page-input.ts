// Simulates keys, text, clicks and the mouse wheel in a page.
import type { Session } from './browser/pipe.ts';
import type { PageInput } from './types.ts';

const modifierBits = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

/** For each named key: its DOM name, its key code, and the text that it types. */
const namedKeys: Record<string, [key: string, number: number, text?: string]> = {
  Return: ['Enter', 13, '\r'],
  Tab: ['Tab', 9],
  Space: [' ', 32, ' '],
  Escape: ['Escape', 27],
  Backspace: ['Backspace', 8],
  Delete: ['Delete', 46],
  Insert: ['Insert', 45],
  Up: ['ArrowUp', 38],
  Down: ['ArrowDown', 40],
  Left: ['ArrowLeft', 37],
  Right: ['ArrowRight', 39],
  PageUp: ['PageUp', 33],
  PageDown: ['PageDown', 34],
  Home: ['Home', 36],
  End: ['End', 35],
};

/** Resolves when the page has handled the input. Never resolves for a page that hangs. */
export async function giveInput(view: Session, event: PageInput) {
  if (event.type === 'key') await pressKey(view, event.key, event.modifiers);
  else if (event.type === 'text') for (const character of event.text) await pressKey(view, character);
  else if (event.type === 'wheel') {
    const { x, y, down } = event;
    await view.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: 0, deltaY: down });
  } else await click(view, event);
}

async function click(view: Session, { x, y, button = 'left', count = 1 }: PageInput & { type: 'click' }) {
  await view.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
  for (let clickCount = 1; clickCount <= count; clickCount++) {
    const press = { x, y, button, clickCount };
    await view.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press });
    await view.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press });
  }
}

async function pressKey(view: Session, name: string, held: (keyof typeof modifierBits)[] = []) {
  const modifiers = held.reduce((all, one) => all | modifierBits[one], 0);
  const isCapital = held.includes('Shift') && /^[a-z]$/.test(name);
  const { text, ...key } = describeKey(isCapital ? name.toUpperCase() : name);
  const types = text && !held.some((one) => one !== 'Shift'); // a key pressed with Control, Alt or Meta types nothing
  const down = types ? ({ type: 'keyDown', text } as const) : ({ type: 'rawKeyDown' } as const);
  await view.send('Input.dispatchKeyEvent', { ...down, ...key, modifiers });
  await view.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key, modifiers });
}

interface Key {
  key: string;
  code?: string;
  windowsVirtualKeyCode?: number;
  /** The text that the key types. */
  text?: string;
}

function describeKey(name: string): Key {
  const [key, number, text] = (name === '\n' && namedKeys['Return']) || namedKeys[name] || [];
  if (key) return { key, code: key === ' ' ? 'Space' : key, windowsVirtualKeyCode: number, text };
  const functionKey = /^F(\d\d?)$/.exec(name);
  if (functionKey) return { key: name, code: name, windowsVirtualKeyCode: 111 + Number(functionKey[1]) };
  const isLetter = /^[a-z]$/i.test(name);
  const isDigit = /^\d$/.test(name);
  return {
    key: name,
    text: [...name].length === 1 ? name : undefined,
    ...(isLetter && { code: `Key${name.toUpperCase()}` }),
    ...(isDigit && { code: `Digit${name}` }),
    ...((isLetter || isDigit) && { windowsVirtualKeyCode: name.toUpperCase().charCodeAt(0) }),
  };
}
