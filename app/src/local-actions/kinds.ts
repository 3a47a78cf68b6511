/** The kinds of action that this build executes. The platform is told of exactly these. */
import type { SUPPORTED_KINDS } from '../settings/build-identity.ts';
import { commandOutput, commandStop } from './executors/background-jobs.ts';
import { clipboardRead, clipboardWrite } from './executors/clipboard.ts';
import { runCommand } from './executors/commands.ts';
import { notice } from './executors/notice.ts';
import { openPath, openUrl } from './executors/opening.ts';
import { screenshot } from './executors/screenshot.ts';
import type { KindRow } from './kind-row.ts';

const rows: { [Kind in (typeof SUPPORTED_KINDS)[number]]?: KindRow } = {
  notify: notice,
  screenshot,
  open_url: openUrl,
  open_path: openPath,
  run_command: runCommand,
  clipboard_read: clipboardRead,
  clipboard_write: clipboardWrite,
  command_output: commandOutput,
  command_stop: commandStop,
};

export function executedKinds(): string[] {
  return Object.keys(rows);
}

export function rowOf(kind: string): KindRow | undefined {
  return Object.entries(rows).find(([name]) => name === kind)?.[1];
}
