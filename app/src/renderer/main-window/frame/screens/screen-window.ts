// The window's functions that screens may use. Screens import nothing from the window.
import type { ScreenWindow } from '../../../screens/host/screen.ts';
import { cancelSignIn, checkSignIn, signInWords, whenConnected } from '../../chat/cards/index.ts';
import { attachComposerGhost, boxDraft, editBox } from '../../chat/composer/index.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import { rereadBusinesses } from '../../ground/businesses/index.ts';
import { destinations } from '../../ground/layout/index.ts';
import { previewPane } from '../../ground/preview/index.ts';
import { renameOwner, signInAgain } from '../../ground/sign-in/index.ts';
import { paintPlan, planLabel, showPlan } from '../plan/index.ts';
import { ensureChatAgent } from './agent-beside.ts';

type OfPane = Pick<ScreenWindow, 'openScreen' | 'openPath' | 'buildAnew' | 'backToChat'>;

/** The functions for one screen. Work that ends after the screen was closed can't open anything any more. */
export function screenWindow(pane: OfPane, isOpen: () => boolean): ScreenWindow {
  const ledWhileOpen =
    <Values extends unknown[]>(lead: (...values: Values) => unknown) =>
    async (...values: Values) => {
      if (isOpen()) await lead(...values);
    };

  return {
    openScreen: ledWhileOpen(pane.openScreen),
    openPath: ledWhileOpen(pane.openPath),
    buildAnew: ledWhileOpen(pane.buildAnew),
    backToChat: ledWhileOpen(pane.backToChat),
    wayTo: destinations.wayTo,
    ensureChatAgent,
    selectAgent: ledWhileOpen(selectAgent),
    boxDraft,
    editBox,
    attachComposerGhost,
    previewPane,
    paintPlan,
    planLabel,
    renameOwner,
    showPlan,
    rereadBusinesses,
    signInAgain,
    signIns: { whenConnected, checkSignIn, cancelSignIn, signInWords },
  };
}
