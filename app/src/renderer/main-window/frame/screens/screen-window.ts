// What the window lends to its screens, which import nothing of it.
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

export function screenWindow(pane: OfPane): ScreenWindow {
  return {
    ...pane,
    wayTo: destinations.wayTo,
    ensureChatAgent,
    selectAgent,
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
