// Puts a message together: the ready action's text, the owner's own text, and the files.
import type { CommandExtras } from '../page/routes.ts';
import { paragraphs, str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { attBlock, withFiles } from '../../../shared/message-files.ts';
import { attGoing, attUsable, attWaiting, readingsOf, type FileRecord } from './message-files.ts';

/** One of an agent's common actions. */
export interface ReadyAction {
  label: string;
  /** The text that is placed before the owner's own text. */
  prompt: string;
  icon?: string;
}

export interface Outgoing extends CommandExtras {
  text: string;
  /** The owner's text together with the action's text, without the files. */
  written: string;
  act?: ReadyAction;
  files: FileRecord[];
  hint?: { label: string; icon?: string; prompt?: string };
}

export function outgoing(agentId: string, typed: string, act?: ReadyAction, only?: FileRecord[]): Outgoing {
  const files = only ?? attUsable(agentId);
  const written = paragraphs(str(act?.prompt), str(typed));
  return {
    ...withFiles(written, files),
    written,
    act,
    files,
    hint: act && { label: act.label, icon: act.icon, prompt: act.prompt },
  };
}

interface LaterMessage {
  /** The message to send; undefined if nothing is left to send. */
  ready: Promise<Outgoing | undefined>;
  files: FileRecord[];
  written: string;
  /** What the conversation shows until the files have been read. */
  preview: string;
}

/** Takes a message out of its text box while its files are still being read. The message is sent once they are read. */
export function attLater(agentId: string, typed: string, act?: ReadyAction): LaterMessage | undefined {
  const files = attWaiting(agentId).filter(({ bad }) => !bad);
  const own = str(typed);
  if (!own && !act && !files.length) return undefined;
  attGoing(agentId, files, true);
  const written = paragraphs(str(act?.prompt), own);
  const preview = paragraphs(written, ...files.map((file) => attBlock({ ...file, text: '' })));
  const ready = readingsOf(agentId).then(() => {
    const failed = files.filter(({ bad }) => bad);
    const message = outgoing(
      agentId,
      own,
      act,
      files.filter(({ bad }) => !bad),
    );
    if (message.text) {
      for (const { name } of failed) toast(t('att_leftOut', { name }));
      return message;
    }
    attGoing(agentId, files, false);
    toast(t('att_fail'));
    return undefined;
  });
  return { ready, files, written, preview };
}
