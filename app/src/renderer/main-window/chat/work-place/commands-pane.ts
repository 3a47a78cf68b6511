// The commands that agents left running in the background, newest first, each with its output and a stop button.
import { busyButton } from '../../../controls/busy-button.ts';
import { el } from '../../../shared/element.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { stayAtEnd } from '../../../shared/stay-at-end.ts';
import { isolate } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import {
  backgroundCommands,
  hasFailed,
  onCommandsChanged,
  onCommandsPrinted,
  readBackgroundCommands,
  stopCommand,
  type Command,
} from './commands.ts';
import { plainOutput } from './plain-output.ts';
import { paintTabBy, showTab } from './work-tabs.ts';
import { writtenLtr } from './work-words.ts';

const shownCharacters = 20_000;

/** The boxes are reused, so that a repaint loses neither a press on a button nor the scroll position. */
let boxes = new Map<string, ReturnType<typeof commandBox>>();

export function startCommandsPane() {
  const repaint = paintTabBy('commands', paintCommands);
  onCommandsChanged(repaint);
  onCommandsPrinted(repaint);
}

export async function openCommands() {
  await readBackgroundCommands();
  showTab('commands');
}

export const stopButton = (commandId: string) =>
  busyButton(
    'tiny-btn work-stop',
    () => t('stop'),
    () => stopCommand(commandId),
  );

export const endedWords = ({ exit_code }: Command) =>
  tf('work_ended', { code: isolate(String(exit_code ?? '?')) });

function paintCommands(body: HTMLElement) {
  const commands = backgroundCommands().reverse();
  boxes = new Map(commands.map((command) => [command.id, boxes.get(command.id) ?? commandBox(command)]));
  const rows = [...boxes.values()].map(({ box }) => box);
  replaceRows(body, rows.length ? rows : [el('p', 'empty', () => t('work_commands_empty'))], 'command');
  for (const command of commands) boxes.get(command.id)?.paint(command);
}

function commandBox({ id, command }: Command) {
  const stop = stopButton(id);
  const head = el('header');
  head.append(writtenLtr(el('code', '', command)), stop);
  const output = Object.assign(el('pre', 'ws-out'), { dir: 'auto' });
  const scroller = Object.assign(el('div', 'wc-output'), { tabIndex: 0 });
  scroller.append(output);
  const box = el('section', 'wc-box');
  box.dataset.command = id;
  box.append(head, scroller);
  const end = stayAtEnd(scroller, output);
  let painted = '';

  function paint(now: Command) {
    if (now.ended && stop.parentNode) {
      stop.replaceWith(el('span', hasFailed(now) ? 'wc-ended bad' : 'wc-ended', () => endedWords(now)));
    }
    if (now.text === painted) return;
    painted = now.text;
    output.textContent = plainOutput(now.text).slice(-shownCharacters);
    end.pinToEnd();
  }
  return { box, paint };
}
