// What the owner has begun in an editor of a screen belongs in the window's register of unsaved work.
import { holdWork, releaseWork } from '../../shared/unsaved-work.ts';
import type { ScreenContext } from './context.ts';

/** The answer is called with each change: true while something stands here that is stored nowhere. Leaving ends it. */
export function unsavedText({ onLeave }: Pick<ScreenContext, 'onLeave'>, name: () => string) {
  const work = { name };
  onLeave(() => releaseWork(work));
  return (isUnsaved: boolean) => (isUnsaved ? holdWork(work) : releaseWork(work));
}
