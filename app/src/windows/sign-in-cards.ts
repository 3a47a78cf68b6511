// Cards in a conversation that ask the owner to sign in to an AI program on this computer.
import { tellWindow } from '../foundation/event-hub.ts';
import { tm } from '../settings/main-words.ts';
import type { SignInCard, SignInCardHandle, SignInRequest } from '../shared/records/approval.ts';
import { approvalHost } from './approval-host.ts';
import { windowHidden } from './main-window.ts';
import { notify } from './notices.ts';

interface Kept {
  card: SignInCard;
  isClosed: boolean;
  openSignIn(): unknown;
}

const signInCards = new Map<string, Kept>();

/** Shows a card for a sign-in, whose button calls `openSignIn`. Null if the window can't show cards. */
export function showSignInCard(request: SignInRequest, openSignIn: () => unknown): SignInCardHandle | null {
  if (!approvalHost.ready()) return null;
  const id = `si_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;
  const kept: Kept = { card: { ...request, id, state: 'waiting' }, isClosed: false, openSignIn };
  signInCards.set(id, kept);
  moveTo('waiting', kept);
  if (windowHidden()) {
    notify(tm('notify_signin', { agent: request.agent_name || tm('agent'), program: request.name }), '', () =>
      tellWindow('open-conversation', { agentId: request.agent_id, conversationId: request.conversation_id }),
    );
  }
  return {
    done(late) {
      moveTo(late ? 'done_late' : 'done', kept);
      if (!late) signInCards.delete(id);
    },
    late: () => moveTo('late', kept),
    closed: () => kept.isClosed,
  };
}

/** Opens the sign-in of a card. False if there is no card with this id. */
export async function openSignInOf(id: string): Promise<boolean> {
  const kept = signInCards.get(id);
  if (!kept) return false;
  await kept.openSignIn();
  // the sign-in may have ended meanwhile
  if (kept.card.state === 'waiting') moveTo('opened', kept);
  else if (kept.card.state === 'late') moveTo('late_opened', kept);
  return true;
}

export function closeSignInCard(id: string) {
  const kept = signInCards.get(id);
  if (kept) kept.isClosed = true;
  signInCards.delete(id);
}

export function closeSignInCards() {
  for (const id of signInCards.keys()) closeSignInCard(id);
}

/** All sign-in cards, the oldest first. */
export function listSignInCards(): SignInCard[] {
  return Array.from(signInCards.values(), ({ card }) => card);
}

function moveTo(state: SignInCard['state'], kept: Kept) {
  if (kept.isClosed) return;
  kept.card = { ...kept.card, state };
  tellWindow('local-signin:update', kept.card);
}
