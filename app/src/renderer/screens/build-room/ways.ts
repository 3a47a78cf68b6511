// What the views of the room ask of it.
import { qv2 } from '../../shared/qv2.ts';
import { openAddress } from '../host/index.ts';
import { errorText, toast, type MakingContext } from '../kits/making/index.ts';
import type { Result } from './model/result.ts';

export type LibraryTab =
  'conversations' | 'messages' | 'templates' | 'results' | 'report' | 'notebook' | 'activity';

export interface Ways {
  /** Puts a text into the message box, unsent. What stood there can be brought back. */
  compose(text: string): void;
  /** Beside the conversation. */
  showResult(result: Result): void;
  showActivity(): void;
  openLibrary(tab: LibraryTab): void;
  /** False when the owner would rather stay. Empty is a new conversation. */
  choose(conversationId: string): Promise<boolean>;
}

/** Outside the room: in a screen of ours, else signed in to the platform, else in the owner's browser. */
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
