// Copies an app for the owner (a "remix") and opens the copy's editor, even if the screen is left. One copy at a time.
import { qv2 } from '../../shared/qv2.ts';
import type { ScreenContext } from '../host/index.ts';
import { countAfterRemix, type PublicApp } from './public-apps.ts';
import { editorPath, remixApp } from './routes.ts';
import { t } from './words.ts';
import { errorText } from '../host/index.ts';

/** `madeId` is set if the copy exists but its editor didn't open. Another remix would then create a second copy. */
export interface RemixTrouble {
  text: string;
  madeId?: string;
  /** What was thrown, if a call has failed. */
  failure?: unknown;
}

interface Listener {
  onCount(app: PublicApp, count: number): void;
  /** Called when a remix of this app has begun or ended. */
  onChange(app: PublicApp, trouble?: RemixTrouble): void;
}

export type Remixing = ReturnType<typeof remixing>;

export function remixing(ctx: ScreenContext, { onCount, onChange }: Listener) {
  let isRunning = false;

  async function run(app: PublicApp, work: () => Promise<RemixTrouble | undefined>) {
    if (isRunning) return;
    isRunning = true;
    onChange(app);
    const trouble = await work().catch((failure: unknown) => ({
      text: errorText(failure, t('gallery.remix.error')),
      failure,
    }));
    isRunning = false;
    onChange(app, trouble);
  }

  async function make(app: PublicApp) {
    const made = await remixApp(ctx, app);
    if (!made.id) return { text: t('gallery.remix.error') };
    ctx.forget('list');
    onCount(app, countAfterRemix(app, made.remix_count));
    ctx.toast(t('remix_done'), 'ok');
    return edit(made.id);
  }

  async function edit(madeId: string) {
    const hasOpened = await qv2.openAuthed(editorPath(madeId)).catch(() => false);
    return hasOpened ? undefined : { text: t('editor_failed'), madeId };
  }

  return {
    isRunning: () => isRunning,
    remix: (app: PublicApp) => run(app, () => make(app)),
    openEditor: (app: PublicApp, madeId: string) => run(app, () => edit(madeId)),
  };
}
