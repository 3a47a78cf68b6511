/** Finds out whether a command would end programs of the owner, whose unsaved work would be lost. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { programsAtPorts } from '../../foundation/connections.ts';
import { linuxProgram } from '../../foundation/find-program.ts';
import { isOfOwner } from '../../foundation/programs-using-files.ts';
import { foldersOf, scriptText } from '../../permissions/command-guard.ts';
import { commandsIn } from '../../permissions/command-line.ts';
import { placesIn } from '../../permissions/named-files.ts';
import { programName } from '../../permissions/programs.ts';

/** Programs that end others, or may tell "kill" which: "kill $(pidof till)", "ps | grep till | xargs kill". */
const ENDS_OR_FINDS = /^(kill|pkill|killall|kill-port|pidof|pgrep|grep|lsof|fuser)$/;
/** "fuser -k" ends what it finds. */
const ENDS = /^(p?kill|fuser (.* )?--?[a-z]*k)/;
const SHORTEST_NAME = 3;
const LARGEST_ID_FILE = 1024;

/** False if the command only ends what agents have started, or if nothing tells before it runs. */
export async function endsOwnersPrograms(command: string, cwd: string): Promise<boolean> {
  /** The parts of the command that end or find programs, each from that program's name on. */
  const parts = commandsIn(command).flatMap(({ words }) => {
    const texts = words.map(({ text }) => text);
    const at = texts.findIndex((text) => ENDS_OR_FINDS.test(programName(text)));
    return at < 0 ? [] : [[programName(texts[at]!), ...texts.slice(at + 1)]];
  });
  const ps = linuxProgram('ps');
  if (!ps || !parts.some((part) => ENDS.test(part.join(' ')))) return false;
  const given = parts
    .flatMap(([, ...words]) => words.filter((word) => !word.startsWith('-')))
    .flatMap((word) => word.replace(/[[\]^$\\]/g, '').split('|'));
  const names = [...given, ...notedIds(command, cwd)];
  const isNamed = (pid: string, line: string) =>
    names.some(
      (name) => name === pid || (name.length >= SHORTEST_NAME && /\D/.test(name) && line.includes(name)),
    );
  const options = ['-ww', '-U', String(process.getuid?.()), '-o', 'pid=,comm=,args='];
  const listing = promisify(execFile)(ps, options, { maxBuffer: Infinity });
  const { stdout } = await listing.catch(() => ({ stdout: '' })); // some small systems' "ps" lacks these options
  const running = stdout.split('\n').flatMap((line) => {
    const [, pid = '', facts = ''] = /^\s*(\d+) (.*)/.exec(line) ?? [];
    return isNamed(pid, facts) ? pid : [];
  });
  // any number may be a network port, as in "lsof -ti:8000" and "fuser 8000/tcp"
  const atPorts = await programsAtPorts(parts.flatMap((part) => part.join(' ').match(/\b\d+\b/g) ?? []));
  return [...running, ...atPorts].some((pid) => Number(pid) > 1 && isOfOwner(pid));
}

/** The process ids in files that the command names: servers note theirs there, for "kill $(cat server.pid)". */
function notedIds(command: string, cwd: string): string[] {
  const words = commandsIn(command).flatMap((one) => [...one.words, ...one.input]);
  const files = placesIn(
    [...foldersOf(command, cwd)],
    words.map(({ text }) => text),
  );
  return files.flatMap((file) => /^\s*(\d+)\s/.exec(`${scriptText(file, '', LARGEST_ID_FILE)}\n`)?.[1] ?? []);
}
