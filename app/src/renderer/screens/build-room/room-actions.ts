// What the views of the build room can do outside themselves, such as opening a result or filling the message box.
import { qv2 } from '../../shared/qv2.ts';
import { openAddress } from '../host/index.ts';
import { errorText, toast, type MakingContext } from '../kits/making/index.ts';
import type { Result } from './model/result.ts';

export type LibraryTab =
  'conversations' | 'messages' | 'templates' | 'results' | 'report' | 'notebook' | 'activity';

export interface RoomActions {
  /** Puts a text into the message box without sending it. The previous text can be restored. */
  compose(text: string): void;
  /** Opens the result beside the conversation. */
  showResult(result: Result): void;
  showActivity(): void;
  openLibrary(tab: LibraryTab): void;
  /** Opens a conversation, or a new one if the id is empty. Returns false if the owner decides to stay in this one. */
  choose(conversationId: string): Promise<boolean>;
}

/** Opens a result outside the build room: in one of our screens, a window with the platform's page, or the browser. */
export async function openOutside(ctx: MakingContext, result: Result) {
  const { page } = result;
  if (page) return ctx.handoff(page.screen, result.kind === 'campaign_draft' ? result.path : undefined);
  const path = (result.kind !== 'product' && result.editorPath) || result.path;
  if (!path) return openAddress(result.url);
  try {
    await qv2.openAuthed(path);
  } catch (failure) {
    toast(errorText(failure), 'error');
  }
}
