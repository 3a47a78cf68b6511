// What the owner has typed into files and not saved yet. It stays for each app and path while the window lasts.
import type { MakingContext } from '../kits/making/index.ts';

export interface Edit {
  text: string;
  /** What the file held when the owner began. */
  base: string;
}

export function unsavedEdits(ctx: MakingContext, appId: () => string) {
  const all = () => ctx.cached<Record<string, Edit>>(`edits:${appId()}`) ?? {};
  return {
    of: (path: string): Edit | undefined => all()[path],
    paths: () => Object.keys(all()),
    keep: (path: string, edit: Edit) => ctx.keep(`edits:${appId()}`, { ...all(), [path]: edit }),
    drop(path: string) {
      const { [path]: _, ...others } = all();
      ctx.keep(`edits:${appId()}`, others);
    },
  };
}

/** A text area turns every line end into a plain one; the file gets its own back. */
export const asTyped = (content: string) => content.replace(/\r\n?/g, '\n');
export const asInFile = (text: string, { content }: { content: string }) =>
  /\r\n/.test(content) ? text.replaceAll('\n', '\r\n') : text;
