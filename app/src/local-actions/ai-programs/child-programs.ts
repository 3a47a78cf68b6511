/** Finds and starts AI programs and MCP servers. */
import { findProgram } from '../../foundation/find-program.ts';
import { startCommandLine, startProgram, type TreeOptions } from '../../foundation/process-tree.ts';
import { endOf } from '../running-children.ts';

const onWindows = process.platform === 'win32';
const QUICK_OUTPUT_BYTES = 1024 * 1024;

/** The program's path; empty if there is none. Windows installs some programs as command files (.cmd, .bat). */
export function onPath(name: string, env = process.env): string {
  const endings = onWindows ? ['.exe', '.cmd', '.bat', ''] : [''];
  return findProgram(name, env.PATH || env.Path || '', endings) ?? '';
}

/**
 * The environment for a started program, without variables by which Claude Code would believe that another Claude Code
 * has started it.
 */
export function childEnv(extra: Record<string, string> = {}): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(
    ([name]) => !/^(CLAUDECODE$|CLAUDE_CODE_|CLAUDE_AGENT_SDK_)/.test(name),
  );
  return { ...Object.fromEntries(inherited), ...extra };
}

export function spawnProgram(file: string, args: string[], options: TreeOptions) {
  if (!onWindows || !/\.(cmd|bat)$/i.test(file)) return startProgram(file, args, options);
  return startCommandLine(interpreterLine([file, ...args]), options);
}

/** Quotes words for the Windows command interpreter: none can end the quotes, expand a variable or start a command. */
export function interpreterLine(words: string[]): string {
  const quoted = (word: string) =>
    word
      .replace(/[\r\n]/g, ' ')
      .replace(/(\\*)"/g, '$1$1""')
      .replace(/\\+$/, '$&$&')
      // the interpreter reads "%cd:~,%" as an empty text, so that the "%" before it can't begin a variable's name
      .replaceAll('%', '%%cd:~,%');
  return words.map((word) => (/^[\w@+=:,./\\-]+$/.test(word) ? word : `"${quoted(word)}"`)).join(' ');
}

/** Runs a program that ends soon. `code` is -1 if the program couldn't start, took too long or printed too much. */
export async function runQuick(file: string, args: string[], timeoutMs = 15_000) {
  const output = { stdout: '', stderr: '' };
  let wasCutOff = false;
  function cutOff() {
    wasCutOff = true;
    tree.killTree();
  }
  const tree = spawnProgram(file, args, {
    env: childEnv(),
    onOutput(text, { stream, bytes }) {
      if (bytes > QUICK_OUTPUT_BYTES) cutOff();
      else output[stream] += text;
    },
  });
  const timer = setTimeout(cutOff, timeoutMs);
  const { exitCode, stopReason } = await endOf(tree);
  clearTimeout(timer);
  return { code: wasCutOff || stopReason ? -1 : exitCode, ...output };
}
