import { textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { shell } from '../../shell/index.ts';
import { MAX_TEXT_RESULT, type KindRow } from '../kind-row.ts';

export const clipboardRead: KindRow = {
  keys: () => ['clipboard'],
  execute: async () => ({ text: cut(await shell.desktop.clipboard.readText(), MAX_TEXT_RESULT) }),
};

export const clipboardWrite: KindRow = {
  keys: () => ['clipboard'],
  subject: ({ action }) => textOrJson(action.payload.text),
  async execute({ action }) {
    const { clipboard } = shell.desktop;
    const text = textOrJson(action.payload.text);
    await clipboard.writeText(text);
    if ((await clipboard.readText()) === text) return { written: true };
    return {
      written: false,
      reason: 'the clipboard does not hold the text after writing it (another program may be holding it)',
    };
  },
};
