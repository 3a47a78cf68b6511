// Keys, text and clicks for a page, as if the owner gave them.
import type { Session } from './browser/pipe.ts';
import type { PageInput } from './types.ts';

const modifierBits = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

export async function giveInput(view: Session, event: PageInput) {
  if (event.type === 'text') return void (await view.send('Input.insertText', { text: event.text }));
  if (event.type === 'key') {
    const modifiers = (event.modifiers ?? []).reduce((all, name) => all | modifierBits[name], 0);
    await view.send('Input.dispatchKeyEvent', { type: 'keyDown', key: event.key, modifiers });
    await view.send('Input.dispatchKeyEvent', { type: 'keyUp', key: event.key, modifiers });
    return;
  }
  const press = { x: event.x, y: event.y, button: 'left', clickCount: 1 } as const;
  await view.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press });
  await view.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press });
}
