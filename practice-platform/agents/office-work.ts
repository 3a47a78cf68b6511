import { join, parse } from 'node:path';
import type { Move, Outcome, OwnersComputer, Script } from './script.ts';

const kinds = ['list_dir', 'read_document', 'write_file', 'run_command'];
const documentEnding = /\.(pdf|docx|xlsx|pptx|csv|rtf|png|jpe?g|webp)$/i;

/** Lists the folder in the message, reads a document there, sums it up beside it and runs a command. */
export const officeWork: Script = async function* ({ message, computer }) {
  if (!kinds.every((kind) => computer.can(kind))) {
    yield { say: 'I would look through your folder, but the app on your computer cannot do that for me.' };
    return;
  }
  const folder = folderIn(message);
  if (!folder) {
    yield { say: 'Name a folder on your computer, with its whole path, and I will look through it.' };
    return;
  }
  yield { say: `I will look through \`${folder}\`.` };

  const listed = await computer.ask('list_dir', { path: folder });
  const { total, entries = [] }: { total?: number; entries?: { name: string }[] } = Object(listed.result);
  yield told('Listing the folder', listed, `Entries in the folder: ${total}.`);
  if (listed.status !== 'completed') return;

  const document = entries.find(({ name }) => documentEnding.test(name));
  if (document) yield* sumUp(folder, document.name, computer);
  else yield { say: ' None of them is a document that I can read.' };

  const ran = await computer.ask('run_command', { command: 'echo The office work is done', cwd: folder });
  const { exit_code, stdout = '' }: { exit_code?: number; stdout?: string } = Object(ran.result);
  yield told('The command', ran, `My command ended with code ${exit_code} and said "${stdout.trim()}".`);
};

async function* sumUp(folder: string, name: string, computer: OwnersComputer): AsyncGenerator<Move> {
  const read = await computer.ask('read_document', { path: join(folder, name) });
  const { text, note }: { text?: string; note?: string } = Object(read.result);
  yield told(`Reading ${name}`, read, text ? `I read ${name}.` : `I found nothing in ${name}: ${note}`);
  if (!text) return;

  const summary = `${parse(name).name} summary.md`;
  const content = `# Summary of ${name}\n\n${text}\n`;
  const written = await computer.ask('write_file', { path: join(folder, summary), content });
  yield told('Saving the summary', written, `The summary lies beside it: ${summary}.`);
}

/** A full path; one with blanks in it stands in quotes. */
function folderIn(message: string): string | undefined {
  const [, quoted, bare] = /"((?:\/|[a-z]:\\)[^"]*)"|(?:^|\s)((?:\/|[a-z]:\\)\S*)/i.exec(message) ?? [];
  return quoted ?? bare?.replace(/[.,!?]+$/, '');
}

function told(step: string, { status, error }: Outcome, success: string): Move {
  return {
    say: status === 'completed' ? success : `${step} came back as "${status}" (${error ?? 'no answer'}).`,
  };
}
