// Unsaved edits in an app's files.
import { route } from '../../../shared/platform-path.ts';
import { copiesIn } from '../../controls/working-copy.ts';
import type { MakingContext } from '../kits/making/index.ts';

interface Edit {
  text: string;
  /** The platform's text that the edits start from: the text when the owner began, or after the last save or merge. */
  base: string;
}

/** The edits, by file path. */
export const unsavedEdits = ({ host }: Pick<MakingContext, 'host'>, appId: string) =>
  copiesIn<Edit>((path) => host.copyOf('file', `${appId}/${path}`, route`/api/apps/${appId}`), host.onLeave);

/** A text area turns every line end into a single line feed; `asInFile` restores the line ends of the file. */
export const asTyped = (content: string) => content.replace(/\r\n?/g, '\n');
export const asInFile = (text: string, { content }: { content: string }) =>
  /\r\n/.test(content) ? text.replaceAll('\n', '\r\n') : text;
