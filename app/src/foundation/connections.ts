/** Lists the connections of running programs. Linux only: elsewhere there are none. */
import { execFile, execFileSync } from 'node:child_process';
import { linuxProgram } from './find-program.ts';

/** One end of a connection between two programs. */
export interface Connection {
  /** The address of this end, such as a display's. */
  address: string;
  /** The numbers of this end and of the other one. */
  end: string;
  other: string;
  /** The ids of the programs at this end. */
  pids: string[];
}

const BETWEEN_PROGRAMS = ['-xpnH'];
const AT_PORTS = ['-Hltnp'];
const CONNECTION = /^\S+ +\S+ +\d+ +\d+ +(\S+) +(\d+) +\* +(\d+)/;
const LONGEST_LOOK_MS = 1000;

export const connections = async () => connectionsIn(await linesOf(BETWEEN_PROGRAMS));

/** Like `connections`, without waiting. Empty if the look takes too long. */
export function connectionsNow(): Connection[] {
  const program = linuxProgram('ss');
  if (!program) return [];
  try {
    const said = execFileSync(program, BETWEEN_PROGRAMS, { encoding: 'utf8', timeout: LONGEST_LOOK_MS });
    return connectionsIn(said.split('\n'));
  } catch {
    return [];
  }
}

/** The ids of the programs that wait for connections at one of these network ports. */
export const programsAtPorts = async (ports: string[]): Promise<string[]> =>
  (ports.length ? await linesOf(AT_PORTS) : []).flatMap((line) =>
    ports.includes(/:(\d+)\s/.exec(line)?.[1] ?? '') ? pidsIn(line) : [],
  );

const connectionsIn = (lines: string[]) =>
  lines.flatMap((line): Connection[] => {
    const [, address = '', end = '', other = ''] = CONNECTION.exec(line) ?? [];
    return end ? [{ address, end, other, pids: pidsIn(line) }] : [];
  });

const pidsIn = (line: string) => [...line.matchAll(/,pid=(\d+),/g)].map(([, pid]) => pid!);

async function linesOf(options: string[]): Promise<string[]> {
  const program = linuxProgram('ss');
  if (!program) return [];
  return new Promise((resolve) =>
    execFile(program, options, { maxBuffer: Infinity }, (_, said) => resolve(said.split('\n'))),
  );
}
