// The message box of the build room. Unsent text is kept, separately for each conversation.
import { onEnter } from '../../../shared/keys.ts';
import { h, takeFilesIn } from '../../host/index.ts';
import { button, pickFiles, toast } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { say } from '../parts.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { attachments } from './attachments.ts';
import { toolsMenu } from './tools-menu.ts';

const LONGEST = 30_000;

interface Around {
  actions: RoomActions;
  /** The path of the result that is shown beside the conversation; empty if there is none. */
  product(): string;
  offerUndo(undo: () => void): void;
  onSend(): void;
}

export function composer(room: Room, { actions, product, offerUndo, onSend }: Around) {
  const { ctx, drafts } = room;
  let conversation: Conversation | undefined;
  let isStopping = false;

  const box = h('textarea', {
    rows: 2,
    dir: 'auto',
    placeholder: t('cr_wr_placeholder'),
    ariaLabel: t('cr_wr_placeholder'),
  });
  const files = attachments(room, { caption: () => box.value, onChange: paint });
  const hint = h('span.ns-faint.ns-grow', { role: 'status' });
  const attach = button('', async () => files.add(await pickFiles('', true)), {
    kind: 'plain',
    icon: 'clip',
    title: t('cr_wr_attach'),
  });
  const keep = button('', () => actions.openLibrary('templates'), {
    kind: 'plain',
    icon: 'list',
    title: t('cr_wr_save_draft'),
  });
  const stop = button(t('stop'), askToStop, { kind: 'danger', icon: 'stop' });
  const go = button(t('send'), submit, { kind: 'primary', icon: 'send' });
  const node = h(
    '.ck-talk-column.wr-composer',

    files.node,
    box,
    h('.ns-row', toolsMenu(room, actions), attach, keep, hint, stop, go),
  );
  takeFilesIn(node, files.add);

  box.oninput = () => {
    keepDraft();
    paint();
  };
  box.onkeydown = onEnter(submit);

  const keepDraft = () => drafts.write(conversation?.state.id ?? '', box.value);

  function paint() {
    const isLoading = !conversation || conversation.state.isLoading;
    const isEmpty = !box.value.trim();
    const isUploading = files.isUploading();
    go.disabled = isLoading || isUploading || (isEmpty && !files.hasFiles());
    keep.disabled = isEmpty;
    stop.hidden = !conversation?.isWorking();
    say(hint, isUploading ? t('cr_wr_processing') : isStopping ? t('w:agentProgress.stopping') : '');
    hint.hidden = false; // an empty hint keeps its space
  }

  function write(text: string) {
    box.value = text;
    keepDraft();
    paint();
  }

  function submit() {
    if (go.disabled || !conversation) return;
    const { texts, imageRefs } = files.parts();
    const text = [box.value.trim(), ...texts].filter(Boolean).join('\n\n');
    if (text.length > LONGEST) return files.say(t('cr_wr_too_long'));
    conversation.send({ text, imageRefs, product });
    files.clear();
    write('');
    box.focus(); // the send button, which had the focus, is disabled now
    onSend();
  }

  async function askToStop() {
    const asked = conversation;
    const isSure = await ctx.confirmDo(t('stop'), t('cr_wr_stop_confirm'), t('stop'));
    if (!isSure || !asked?.isWorking() || asked !== conversation) return; // the work may have ended by now
    isStopping = true;
    paint();
    const outcome = await asked.stop();
    isStopping = false;
    paint();
    if (outcome === 'failed') {
      // if the owner has left the screen, `reportLateFailure` shows a toast with the name of the screen
      if (ctx.alive) toast(t('w:agentProgress.stopFailed'), 'error');
    } else toast(t(outcome === 'partly' ? 'w:agentProgress.stoppedPartly' : 'w:agentProgress.stopped'), 'ok');
  }

  return {
    node,
    paint,
    text: () => box.value,
    focus: () => box.focus(),
    show(next: Conversation) {
      conversation = next;
      isStopping = false;
      node.dataset.record = next.state.id;
      box.value = drafts.read(next.state.id);
      paint();
    },
    compose(text: string) {
      const previous = box.value;
      write(text);
      box.focus();
      if (previous.trim() && previous !== text) offerUndo(() => write(previous));
    },
  };
}
