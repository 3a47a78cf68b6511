// The conversation's work at a glance: where it works, with which connections, what it made and changed, and what still
// runs. Each row opens the view with the details.
import type { Artifact } from '../../../../shared/records/media.ts';
import type { RunSummary } from '../../../../shared/run-events.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el, type Words } from '../../../shared/element.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { relTime } from '../../../words/relative-time.ts';
import { destinations, openInBrowser } from '../../ground/layout/index.ts';
import { agentName, place } from '../../ground/place/index.ts';
import { onPolicyChanged, permissionMode } from '../../ground/policy/index.ts';
import { openConversation } from '../conversations/index.ts';
import { artifactName, isPage, openArtifacts } from '../made/index.ts';
import { openChanges } from './open-changes.ts';
import { endedWords, openCommands, stopButton } from './commands-pane.ts';
import { backgroundCommands, hasFailed, onCommandsChanged, type Command } from './commands.ts';
import { openReach } from './open-reach.ts';
import { leave, openPlaceMenu } from './place-menu.ts';
import { onWorkChanged, refresh, showInFolder, workChanges, workView } from './place.ts';
import { onSurroundings, surroundings } from './surroundings.ts';
import { paintTabBy, showTab } from './work-tabs.ts';
import { changedFilesWords, lineCounts } from './work-words.ts';

interface Row {
  /**
   * Must be unique and contain everything that `open` uses: a row whose key and look are unchanged isn't replaced, and
   * so keeps its former `open`.
   */
  key: string;
  icon: string;
  label: Words;
  detail?: Words | HTMLElement | false;
  tone?: 'warning' | 'bad' | false;
  /** What a click on the row does. Without `open`, the row isn't a button. */
  open?(): unknown;
  /** A separate button beside the row. */
  beside?: HTMLElement;
}

const mostMade = 4;

/** Opens the list of running work, for a run without a conversation. */
let openRunningWork: () => unknown;

export function startWholeWorkPane(toRunningWork: () => unknown) {
  openRunningWork = toRunningWork;
  const repaint = paintTabBy('work', (body) =>
    replaceRows(body, [...where(), ...connections(), ...made(), ...changes(), ...background()], 'key'),
  );
  for (const on of [onWorkChanged, onSurroundings, onCommandsChanged, onPolicyChanged]) on(repaint);
}

export function openWork() {
  showTab('work');
  void refresh();
}

function where() {
  const { folder, name, missing, files, copy } = workView();
  const rows: Row[] = [];
  if (folder) {
    const path = copy?.path ?? folder;
    const detail = missing ? () => t('work_file_missing') : copy !== null && (() => t('work_copy_mark'));
    const open = () => showInFolder(path);
    rows.push({ key: path, icon: 'folder', label: name, detail, tone: missing && 'bad', open });
  }
  for (const file of files) {
    rows.push({
      key: file.path,
      icon: 'file',
      label: file.name,
      detail: file.missing && (() => t('work_file_missing')),
      tone: file.missing && 'bad',
      open: () => showInFolder(file.path),
      beside: iconButton(
        'close',
        () => t('work_file_drop'),
        () => leave(file.path),
      ),
    });
  }
  if (!rows.length) {
    const { icon, label } = openReach();
    rows.push({ key: `reach ${icon}`, icon, label, open: openPlaceMenu });
  }
  const mode = permissionMode();
  rows.push({
    key: mode,
    icon: 'shield',
    label: () => t(`perm_mode_${mode}`),
    open: destinations.wayTo('btn-permissions'),
  });
  return [heading('work_where', smallButton('work_change', openPlaceMenu)), ...rows.map(drawRow)];
}

function connections() {
  const all = surroundings().connections;
  if (!all) return [];
  const broken = all.filter(({ status }) => status && !/^(active|connected|ready)$/i.test(status)).length;
  return [
    heading('connections_title'),
    drawRow({
      key: 'connections',
      icon: 'plug',
      label: () => tf('work_connected', { n: all.length - broken }),
      detail: broken > 0 && (() => tf('work_reconnect', { n: broken })),
      tone: 'warning',
      open: destinations.wayTo('btn-connections'),
    }),
  ];
}

function made() {
  const all = surroundings().made ?? [];
  if (!all.length) return [];
  const more = all.length > mostMade ? smallButton('show_all', openArtifacts) : undefined;
  return [heading('artifacts_title', more), ...all.slice(0, mostMade).map(madeRow).map(drawRow)];
}

function madeRow(artifact: Artifact): Row {
  const { kind, url } = artifact;
  const row = { key: `made ${url}`, label: artifactName(artifact) };
  if (isPage(artifact)) return { ...row, icon: 'globe', open: () => openInBrowser(url) };
  return { ...row, icon: kind === 'image' ? 'image' : 'file', open: openArtifacts };
}

function changes() {
  const changed = workChanges();
  if (!changed?.files.length) return [heading('work_changes'), note('work_changes_empty')];
  const label = () => changedFilesWords(changed);
  return [
    heading('work_changes'),
    drawRow({ key: 'changes', icon: 'edit', label, detail: lineCounts(changed), open: openChanges }),
  ];
}

function background() {
  const commands = backgroundCommands();
  const rows = [
    ...commands.filter(({ ended }) => !ended).map(runningRow),
    ...(surroundings().runs ?? []).map(runRow),
    ...endedRow(commands.filter(({ ended }) => ended)),
  ];
  return [heading('work_background'), ...(rows.length ? rows.map(drawRow) : [note('work_background_none')])];
}

function runningRow({ id, command }: Command): Row {
  return { key: id, icon: 'bolt', label: command, open: openCommands, beside: stopButton(id) };
}

const runRow = ({ id, conversation_id, created_at }: RunSummary): Row => ({
  key: id,
  icon: 'bolt',
  label: () => agentName(place.agentId) || t('nav_working'),
  detail: () => relTime(created_at),
  open: conversation_id ? () => openConversation(conversation_id) : openRunningWork,
});

/** One row for all commands that have ended. */
function endedRow(ended: Command[]): Row[] {
  const [first, ...others] = ended;
  if (!first) return [];
  const failed = ended.filter(hasFailed).length;
  const finished = ended.length - failed;
  const row = { key: 'ended', icon: 'check', tone: failed > 0 && 'bad', open: openCommands } as const;
  if (!others.length) {
    return [
      { ...row, icon: failed ? 'close' : 'check', label: first.command, detail: () => endedWords(first) },
    ];
  }
  const failedWords = () => tf('work_failed', { n: failed });
  if (!finished) return [{ ...row, label: failedWords }];
  return [{ ...row, label: () => tf('work_finished', { n: finished }), detail: failed > 0 && failedWords }];
}

const smallButton = (key: WordKey, run: () => unknown) => button('ghost tiny-btn', () => t(key), run);

function heading(key: WordKey, beside?: HTMLElement) {
  const head = el('header', 'work-heading');
  head.dataset.key = key;
  head.append(
    el('h3', '', () => t(key)),
    beside ?? '',
  );
  return head;
}

function note(key: WordKey) {
  const made = el('p', 'work-note', () => t(key));
  made.dataset.key = key;
  return made;
}

function drawRow({ key, icon, label, detail, tone, open, beside }: Row): HTMLElement {
  const main = open ? button('list-row', undefined, open) : el('div', 'list-row');
  main.append(iconEl(icon, 15), ownDirection('work-row-label', label));
  if (detail instanceof HTMLElement) main.append(detail);
  else if (detail) main.append(el('span', `work-row-detail ${tone || ''}`, detail));
  const row = el('div', 'work-row');
  row.dataset.key = key;
  row.append(main, beside ?? '');
  return row;
}
