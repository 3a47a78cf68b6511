import type { OpenDialog } from '../../controls/open-dialog.ts';
import { lifeOf } from '../host/index.ts';

/** Timers and an abort signal that end when the sheet closes. */
export function sheetLife({ closed }: OpenDialog) {
  const closing = new AbortController();
  void closed.then(() => closing.abort());
  return { ...lifeOf(closing.signal), signal: closing.signal };
}
