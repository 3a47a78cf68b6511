// What the owner has typed into files and not saved yet. It stays for each app and path while the window lasts, so only
// the window's end asks about it.
import { holdWork, releaseWork, type UnsavedWork } from '../../shared/unsaved-work.ts';
import type { MakingContext } from '../kits/making/index.ts';

export interface Edit {
  text: string;
  /** What the file held when the owner began. */
  base: string;
}

const works = new Map<string, UnsavedWork>();

export function unsavedEdits(ctx: Pick<MakingContext, 'cached' | 'keep'>, appId: () => string) {
  const workKey = (path: string) => `${appId()} ${path}`;
  const all = () => ctx.cached<Record<string, Edit>>(`edits:${appId()}`) ?? {};
  return {
    of: (path: string): Edit | undefined => all()[path],
    paths: () => Object.keys(all()),
    keep(path: string, edit: Edit) {
      ctx.keep(`edits:${appId()}`, { ...all(), [path]: edit });
      const work = works.get(workKey(path)) ?? { name: () => path, waits: true };
      works.set(workKey(path), work);
      holdWork(work);
    },
    drop(path: string) {
      const work = works.get(workKey(path));
      if (work) releaseWork(work);
      works.delete(workKey(path));
      const { [path]: _, ...others } = all();
      ctx.keep(`edits:${appId()}`, others);
    },
  };
}

/** A text area turns every line end into a plain one; the file gets its own back. */
export const asTyped = (content: string) => content.replace(/\r\n?/g, '\n');
export const asInFile = (text: string, { content }: { content: string }) =>
  /\r\n/.test(content) ? text.replaceAll('\n', '\r\n') : text;
