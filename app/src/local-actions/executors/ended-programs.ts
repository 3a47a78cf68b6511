/** Finds out whether a command would end programs of the owner, whose unsaved work would be lost. */
import { execFile } from 'node:child_process';
import { statSync } from 'node:fs';
import { findProgram } from '../../foundation/find-program.ts';
import { isOfOwner } from '../../foundation/programs-using-files.ts';
import { commandsIn } from '../../permissions/command-line.ts';
import { programName } from '../../permissions/programs.ts';

const ENDS = /^(pkill|killall|kill)$/;
/** An option that says which signal is sent. */
const SIGNAL = /^-(\d+|[A-Z][A-Z\d]{2,})$/;
/** Linux cuts the names of programs here. */
const LONGEST_NAME = 15;

/** False if the command only ends what agents have started, or if nothing tells before it runs. */
export async function endsOwnersPrograms(command: string): Promise<boolean> {
  for (const { words } of process.platform === 'linux' ? commandsIn(command) : []) {
    const [program = '', ...more] = words.map(({ text }) => text).slice(words.findIndex(isEnding));
    const options = more.filter((word) => !SIGNAL.test(word));
    if (ENDS.test(programName(program)) && (await idsFor(programName(program), options)).some(isOwners))
      return true;
  }
  return false;
}

const isEnding = ({ text }: { text: string }) => ENDS.test(programName(text));

/** The ids of the programs that would get the signal. */
async function idsFor(program: string, options: string[]): Promise<string[]> {
  const words = options.filter((word) => !word.startsWith('-'));
  if (program === 'kill' || !words.length) return words;
  const names = words.map((name) => name.slice(0, LONGEST_NAME).replace(/[^\w-]/g, '\\$&'));
  const asked = program === 'pkill' ? options : ['-x', names.join('|')];
  const pgrep = findProgram('pgrep', '/usr/bin:/bin');
  return new Promise((resolve) => {
    if (!pgrep) return resolve([]);
    execFile(pgrep, asked, (_, said) => resolve(said.split('\n')));
  });
}

function isOwners(pid: string): boolean {
  if (!/^\d+$/.test(pid) || Number(pid) === 1) return false;
  const found = statSync(`/proc/${pid}`, { throwIfNoEntry: false });
  return found?.uid === process.getuid?.() && isOfOwner(pid);
}
