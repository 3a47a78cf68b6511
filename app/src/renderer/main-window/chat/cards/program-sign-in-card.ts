// An AI program on this computer needs the owner to sign in. The card starts the sign-in and says when it worked.
import type { SignInCard } from '../../../../shared/records/approval.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { programName } from '../../../words/program-names.ts';
import { onPlace } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sendText } from '../composer/index.ts';
import { belongsHere } from './belongs-here.ts';
import { cardFrame, removeCard, showCard, statusLine } from './card-frame.ts';

const doneStandsMs = 8000;

const lines: Record<SignInCard['state'], WordKey> = {
  waiting: 'signin_card_text',
  late: 'signin_card_text',
  opened: 'signin_card_opened',
  late_opened: 'signin_card_opened',
  done: 'signin_card_done',
  done_late: 'signin_card_done',
};

/** Sign-ins by id, for all conversations. */
const signIns = new Map<string, SignInCard>();
const drawn = new Map<string, { state: SignInCard['state']; element: HTMLElement }>();

export function startProgramSignIns() {
  qv2.onLocalSignin(keep);
  onPlace('entered', paint);
  onPlace('named', paint);
  qv2.localSigninList().then(
    (known) => known.forEach(keep),
    (failure: unknown) => console.error('The sign-in cards were not read', failure),
  );
}

function keep(signIn: SignInCard) {
  const { id } = signIn;
  signIns.set(id, signIn);
  if (signIn.state === 'done')
    setTimeout(() => signIns.get(id)?.state === 'done' && forget(id), doneStandsMs);
  paint();
}

function forget(id: string) {
  signIns.delete(id);
  paint();
}

function paint() {
  for (const [id, { state: drawnFor, element }] of drawn) {
    if (element.isConnected && signIns.get(id)?.state === drawnFor) continue;
    removeCard(element);
    drawn.delete(id);
  }
  for (const [id, signIn] of signIns) {
    if (drawn.has(id) || !belongsHere(signIn)) continue;
    const element = signInCard(signIn);
    drawn.set(id, { state: signIn.state, element });
    showCard(element);
  }
}

function signInCard({ id, state: stage, agent, name }: SignInCard) {
  const about = (key: WordKey) => () => tf(key, { program: programName(agent, name) });
  const isDone = stage === 'done' || stage === 'done_late';
  const { card, head } = cardFrame('signin-card', isDone ? 'check' : 'lock', about(lines[stage]));
  const status = statusLine();
  card.append(status.element);

  async function open() {
    status.say();
    await qv2
      .localSigninOpen(id)
      .catch(() => status.say({ words: () => t('signin_card_failed'), tone: 'bad' }));
  }

  /** Sends the message that lets the agent continue. The card stays until the message was sent. */
  async function goOn() {
    if (state.run.busy) return status.say({ words: () => t('signin_card_busy') });
    status.say();
    const { ok } = await sendText(about('signin_continue_message')(), '', { id: `signed in ${id}` });
    if (!ok) return;
    forget(id);
    await qv2
      .localSigninClose(id)
      .catch((failure: unknown) => console.error('A card was not closed', failure));
  }

  if (stage === 'done_late') {
    head.append(busyButton('primary', () => t('signin_card_continue'), goOn));
  } else if (!isDone) {
    const look = lines[stage] === 'signin_card_text' ? 'primary' : '';
    head.append(busyButton(look, about('signin_card_button'), open));
  }
  return card;
}
