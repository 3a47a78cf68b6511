/** Finds the code that runs each kind of action. */
import { isActionKind, type ActionKind } from '../shared/action-kinds.ts';
import { controlEnd, controlSession, controlStep } from './control/kinds.ts';
import { commandOutput, commandStop } from './executors/background-jobs.ts';
import { clipboardRead, clipboardWrite } from './executors/clipboard.ts';
import { runCommand } from './executors/commands.ts';
import { downloadFile } from './executors/download.ts';
import { editFile } from './executors/edit-file.ts';
import { findFiles } from './executors/find-files.ts';
import { listFolder } from './executors/list-folder.ts';
import { notice } from './executors/notice.ts';
import { openPath, openUrl } from './executors/opening.ts';
import { viewPage } from './executors/page-view.ts';
import { readDocument } from './executors/read-document.ts';
import { readFile } from './executors/read-file.ts';
import { screenshot } from './executors/screenshot.ts';
import { searchText } from './executors/search-text.ts';
import { videoProbe, videoRender } from './executors/video.ts';
import { writeFile } from './executors/write-file.ts';
import { lateRow, type KindRow, type SelfDecidedRow } from './kind-row.ts';

export const localAi = () => import('./ai-programs/index.ts');

const rows: Record<ActionKind, KindRow | SelfDecidedRow> = {
  notify: notice,
  screenshot,
  read_file: readFile,
  list_dir: listFolder,
  open_url: openUrl,
  open_path: openPath,
  run_command: runCommand,
  write_file: writeFile,
  download_file: downloadFile,
  clipboard_read: clipboardRead,
  clipboard_write: clipboardWrite,
  find_files: findFiles,
  read_document: readDocument,
  edit_file: editFile,
  search_text: searchText,
  command_output: commandOutput,
  command_stop: commandStop,
  view_page: viewPage,
  video_probe: videoProbe,
  video_render: videoRender,
  agents_list: lateRow(async () => (await localAi()).agentsList),
  agent_run: lateRow(async () => (await localAi()).agentRun),
  agent_output: lateRow(async () => (await localAi()).agentOutput),
  agent_stop: lateRow(async () => (await localAi()).agentStop),
  agent_signin: lateRow(async () => (await localAi()).agentSignIn),
  mcp_call: lateRow(async () => (await localAi()).mcpCallRow),
  control_session: controlSession,
  control_step: controlStep,
  control_end: controlEnd,
};

export const rowOf = (kind: string) => (isActionKind(kind) ? rows[kind] : undefined);
