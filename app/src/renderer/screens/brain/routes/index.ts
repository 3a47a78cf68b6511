// The routes that this screen calls, and the records made from the answers.
import type { ScreenContext } from '../../host/index.ts';
import { brainCalls } from './calls.ts';
import { governanceRoutes } from './governance.ts';
import { libraryRoutes } from './library.ts';
import { meetingRoutes } from './meetings.ts';
import { notebookRoutes } from './notebook.ts';
import { outsideRoutes } from './drive-and-webhooks.ts';
import { questionRoutes } from './questions.ts';

export type * from './governance.ts';
export type * from './library.ts';
export type * from './meetings.ts';
export type * from './notebook.ts';
export type * from './drive-and-webhooks.ts';
export type * from './questions.ts';

export type BrainRoutes = ReturnType<typeof brainRoutes>;

export function brainRoutes(ctx: ScreenContext) {
  const calls = brainCalls(ctx);
  return {
    ...libraryRoutes(calls),
    ...notebookRoutes(calls),
    ...questionRoutes(calls),
    ...governanceRoutes(calls),
    ...meetingRoutes(calls),
    ...outsideRoutes(calls),
  };
}
