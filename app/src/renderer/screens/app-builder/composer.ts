// The message box of the app builder. Unsent text is kept, separately for each app.
import { route } from '../../../shared/platform-path.ts';
import { choiceButtons } from '../../controls/choice-buttons.ts';
import { copiesIn } from '../../controls/working-copy.ts';
import { onEnter } from '../../shared/keys.ts';
import { h } from '../host/index.ts';
import { button, type MakingContext } from '../kits/making/index.ts';
import type { OpenApp, Style } from './open-app.ts';
import { t } from './words.ts';

export type Mode = 'build' | 'talk';

/** What the owner is writing to the builder of an app. */
interface Draft {
  text: string;
  mode: Mode;
  /** The platform carries out requests with the same id only once, so sending again, even after a restart, is safe. */
  request?: string;
  /** Set for an app that the platform doesn't know yet. Holds the style that the app begins with. */
  newApp?: { style?: Style };
}

/**
 * The owner's unsent messages, by app id. Set `isKnown` if the platform already has the app: the message is then
 * deleted with the app.
 */
export const writtenDrafts = (
  { host }: MakingContext,
  isKnown = false,
  onReturn?: (id: string, draft: Draft) => unknown,
) =>
  copiesIn<Draft>(
    (id) => host.copyOf('message', id, isKnown ? route`/api/apps/${id}` : undefined),
    host.onLeave,
    onReturn,
  );

interface Around {
  app: OpenApp;
  style(): Style | undefined;
  mode: Mode;
  onMode(mode: Mode): void;
  send(text: string, request: string): unknown;
}

export function composer(ctx: MakingContext, { app, style, mode, onMode, send }: Around) {
  const drafts = writtenDrafts(ctx, !app.isNew, (id, { text, request: back }) => {
    if (id !== app.id) return;
    box.value = text;
    request = back || newRequestId();
  });
  const begun = drafts.get(app.id);
  let chosen = begun?.mode ?? mode;
  let request = begun?.request || newRequestId();
  const box = h('textarea', { rows: 3, dir: 'auto', value: begun?.text ?? '' });
  box.oninput = changed;
  function changed() {
    request = newRequestId();
    keep();
  }
  function keep() {
    const newApp = app.isNew ? { style: style() } : undefined;
    if (box.value.trim()) drafts.set(app.id, { text: box.value, mode: chosen, request, newApp });
    else drafts.delete(app.id);
  }
  box.onkeydown = onEnter(submit);
  const modes = choiceButtons<Mode>(
    { class: 'segmented', name: () => t('cr_st_mode_label') },
    ['build', 'talk'],
    (choice) => button(t(`w:studio.chatMode.${choice}`), () => choose(choice), { kind: 'plain' }),
  );
  const go = button(t('send'), submit, { kind: 'primary', icon: 'send' });

  function choose(choice: Mode) {
    box.placeholder = t(choice === 'talk' ? 'w:studio.placeholderTalkNoCode' : 'w:studio.placeholderBuild');
    box.ariaLabel = box.placeholder;
    modes.mark(choice);
    const isOther = choice !== chosen;
    chosen = choice;
    if (isOther) changed();
    else keep();
    onMode(choice);
  }

  function submit() {
    const text = box.value.trim();
    if (text && !go.disabled) void send(text, request);
  }

  choose(chosen);
  return {
    node: h(
      '.ck-talk-column.studio-composer',

      box,
      h('.ns-row', modes.node, h('span.ns-faint.ns-grow', t('w:studio.sendHint')), go),
    ),
    setReady: (isReady: boolean) => void (go.disabled = !isReady),
    /** Empties the box and runs `run`, which sends the text. If `run` returns false, the text comes back. */
    whileSent(run: () => Promise<boolean>) {
      const done = drafts.send(app.id, run);
      box.value = '';
      return done;
    },
    /** Call this when the platform has given the app another id: the unsent text moves to that id. */
    move(id: string) {
      drafts.delete(app.id);
      app.id = id;
      keep();
    },
    /**
     * Puts an unsent text back into the box, in front of what was typed since. `back` is the text's request id. The
     * text keeps this id only if nothing was typed since; otherwise, or without `back`, it counts as a new request.
     */
    giveBack(text: string, back = newRequestId()) {
      request = box.value ? newRequestId() : back;
      box.value = [text, box.value].filter(Boolean).join('\n');
      keep();
    },
    focus: () => box.focus(),
  };
}

const newRequestId = () =>
  `gen_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
