// What the owner has typed into an app's files and not saved yet.
import { route } from '../../../shared/platform-path.ts';
import { copiesIn } from '../../controls/working-copy.ts';
import type { MakingContext } from '../kits/making/index.ts';

export interface Edit {
  text: string;
  /** What the file held when the owner began. */
  base: string;
}

/** By the paths of the files. */
export const unsavedEdits = ({ host }: Pick<MakingContext, 'host'>, appId: string) =>
  copiesIn<Edit>((path) => host.copyOf('file', `${appId}/${path}`, route`/api/apps/${appId}`), host.onLeave);

/** A text area turns every line end into a plain one; the file gets its own back. */
export const asTyped = (content: string) => content.replace(/\r\n?/g, '\n');
export const asInFile = (text: string, { content }: { content: string }) =>
  /\r\n/.test(content) ? text.replaceAll('\n', '\r\n') : text;
