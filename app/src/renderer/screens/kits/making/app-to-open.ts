// The app builder opens the app whose id is stored here: the last open one, or one that another screen has chosen.
import { storeChoice } from '../../../shared/stored-choices.ts';
import type { MakingContext } from './context.ts';

export const APP_KEY = 'ck:studio:app';

export function openInAppBuilder(ctx: MakingContext, appId: string) {
  storeChoice(APP_KEY, appId);
  return ctx.handoff('studio', undefined);
}
