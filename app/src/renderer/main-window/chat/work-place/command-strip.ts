// The strip below the conversation, above the line that says what the agent does. The strip shows the output of the
// command that the agent waits for, else the web page that the agent has opened.
import { cut } from '../../../../shared/cut.ts';
import type { PageViewed } from '../../../../shared/records/action.ts';
import { $, button, el } from '../../../shared/element.ts';
import { fileNameOf } from '../../../shared/file-name.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { tf } from '../../../words/lookup.ts';
import { onPlace } from '../../ground/place/index.ts';
import { onRunChanged } from '../run/index.ts';
import { stopButton } from './commands-pane.ts';
import { foregroundCommand, onCommandsChanged, onCommandsPrinted, type Command } from './commands.ts';
import { lastLines } from './plain-output.ts';
import { onPageChanged, viewedPage } from './viewed-page.ts';
import { showTab } from './work-tabs.ts';
import { writtenLtr } from './work-words.ts';

const shownLines = 9;
/** The most characters taken from a line: more than the widest strip can show. */
const longestLine = 300;

/** What the strip shows: the id of a command, or a web page. */
let drawn: string | PageViewed | undefined;
const output = () => $('work-strip').querySelector('.ws-out');

export function startCommandStrip() {
  onCommandsChanged(paintStrip);
  onCommandsPrinted(paintStrip);
  onPageChanged(paintStrip);
  onRunChanged(paintStrip);
  onPlace('named', paintStrip);
}

function paintStrip() {
  const [command, page] = [foregroundCommand(), viewedPage()];
  const wanted = command?.id ?? page;
  if (wanted !== drawn) {
    drawn = wanted;
    $('work-strip').replaceChildren(...(command ? commandLines(command) : page ? [pageButton(page)] : []));
    $('work-strip').classList.toggle('hidden', !wanted);
  }
  if (!command) return;
  const lines = lastLines(command.text, shownLines).map((line) => cut(line, longestLine));
  output()?.replaceChildren(lines.join('\n'));
}

function commandLines({ id, command }: Command) {
  const head = el('header');
  head.append(writtenLtr(el('div', 'ws-cmd', `> ${cut(command, longestLine)}`)), stopButton(id));
  return [head, Object.assign(el('pre', 'ws-out'), { dir: 'auto' })];
}

function pageButton({ title, address, picture }: PageViewed) {
  const name = inOwnDirection(title || fileNameOf(address) || address);
  const made = button('list-row ws-page', undefined, () => showTab('page'));
  made.append(
    Object.assign(el('img'), { src: picture, alt: '' }),
    el('span', '', () => tf('work_page_checked', { page: name })),
  );
  return made;
}
