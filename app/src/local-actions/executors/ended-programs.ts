/** Finds out whether a command would end programs of the owner, whose unsaved work would be lost. */
import { execFile } from 'node:child_process';
import { findProgram } from '../../foundation/find-program.ts';
import { isOfOwner } from '../../foundation/programs-using-files.ts';
import { commandsIn } from '../../permissions/command-line.ts';
import { programName } from '../../permissions/programs.ts';

const ENDS = /^(kill|pkill|killall|kill-port)$/;
/** Programs that may tell "kill" what to end: "kill $(pidof till)", "ps | grep till | xargs kill". */
const FINDS = /^(pidof|pgrep|grep|lsof|fuser)$/;
/** "fuser -k" ends what it finds. */
const ENDS_FOUND = /^fuser -(.* -)?[a-z]*k/;
/** A network port, as in "lsof -ti:8000", "fuser 8000/tcp" and "kill-port 8000". */
const PORT = /(?<=:|^kill-port )\d+\b|\b\d+(?=\/tcp)/g;
const SHORTEST_NAME = 3;

/** False if the command only ends what agents have started, or if nothing tells before it runs. */
export async function endsOwnersPrograms(command: string): Promise<boolean> {
  /** The parts of the command that end or find programs, each from that program's name on. */
  const parts = commandsIn(command).flatMap(({ words }) => {
    const texts = words.map(({ text }) => text);
    const at = texts.findIndex((text) => [ENDS, FINDS].some((known) => known.test(programName(text))));
    return at < 0 ? [] : [[programName(texts[at]!), ...texts.slice(at + 1)]];
  });
  const isEnding = parts.some(
    ([program = '', ...more]) => ENDS.test(program) || ENDS_FOUND.test([program, ...more].join(' ')),
  );
  if (!isEnding || process.platform !== 'linux') return false;
  const names = parts
    .flatMap(([, ...more]) => more.filter((word) => !word.startsWith('-')))
    .flatMap((word) => word.replace(/[[\]^$\\]/g, '').split('|'));
  const ports = parts.flatMap((part) => part.join(' ').match(PORT) ?? []);
  const isNamed = (pid: string, line: string) =>
    names.some(
      (name) => name === pid || (name.length >= SHORTEST_NAME && /\D/.test(name) && line.includes(name)),
    );
  const running = await linesOf('ps', ['-ww', '-U', String(process.getuid?.()), '-o', 'pid=,comm=,args=']);
  const listening = ports.length ? await linesOf('ss', ['-Hltnp']) : [];
  const found = [
    ...running.flatMap((line) => {
      const [, pid = '', facts = ''] = /^\s*(\d+) (.*)/.exec(line) ?? [];
      return isNamed(pid, facts) ? pid : [];
    }),
    ...listening.flatMap((line) =>
      ports.includes(/:(\d+)\s/.exec(line)?.[1] ?? '') ? (/pid=(\d+)/.exec(line)?.[1] ?? []) : [],
    ),
  ];
  return found.some((pid) => Number(pid) > 1 && isOfOwner(pid));
}

async function linesOf(name: string, options: string[]): Promise<string[]> {
  const program = findProgram(name, '/usr/bin:/bin:/usr/sbin:/sbin');
  if (!program) return [];
  return new Promise((resolve) =>
    execFile(program, options, { maxBuffer: Infinity }, (_, said) => resolve(said.split('\n'))),
  );
}
