import { join, parse } from 'node:path';
import { whyNot, type Outcome, type OwnersComputer, type Script, type Speech } from './script.ts';

const kinds = ['list_dir', 'read_document', 'write_file', 'run_command'];
const documentEnding = /\.(pdf|docx|xlsx|pptx|csv|rtf|png|jpe?g|webp)$/i;

/** Lists the folder named in the message, reads a document there, saves a summary beside it, and runs a command. */
export const officeWork: Script = async function* ({ message, computer }) {
  if (!kinds.every((kind) => computer.can(kind))) {
    yield { say: 'I can’t look through your folder because the app on your computer doesn’t support it.' };
    return;
  }
  const folder = folderIn(message);
  if (!folder) {
    yield { say: 'Send me the full path of a folder on your computer and I’ll take a look.' };
    return;
  }
  yield { say: `I’ll look through \`${folder}\`.` };

  const listed = await computer.ask('list_dir', { path: folder });
  const { total, entries = [] }: { total?: number; entries?: { name: string }[] } = Object(listed.result);
  yield told('open the folder', listed, `It has ${total} ${total === 1 ? 'item' : 'items'}.`);
  if (listed.status !== 'completed') return;

  const document = entries.find(({ name }) => documentEnding.test(name));
  const findings = document
    ? sumUp(folder, document.name, computer)
    : [{ say: ' I don’t see any documents I can read.' }];
  let recap = '';
  for await (const finding of findings) {
    recap += `${String(finding.say).trim()} `;
    yield finding;
  }

  const ran = await computer.ask('run_command', { command: 'echo All done', cwd: folder });
  // texts said between the steps disappear once the answer is there, so the answer repeats them
  yield { say: recap };
  const { exit_code, stdout = '' }: { exit_code?: number; stdout?: string } = Object(ran.result);
  const report =
    exit_code === 0
      ? `I ran a quick check, and it printed “${stdout.trim()}”.`
      : `I ran a quick check, but it failed (exit code ${exit_code}).`;
  yield told('run the command', ran, report);
};

async function* sumUp(folder: string, name: string, computer: OwnersComputer): AsyncGenerator<Speech> {
  const read = await computer.ask('read_document', { path: join(folder, name) });
  const { text, note }: { text?: string; note?: string } = Object(read.result);
  yield told(`read ${name}`, read, text ? `I read ${name}.` : `I couldn’t find any text in ${name}: ${note}`);
  if (!text) return;

  const summary = `${parse(name).name} summary.md`;
  const content = `# Summary of ${name}\n\n${text}\n`;
  const written = await computer.ask('write_file', { path: join(folder, summary), content });
  yield told('save the summary', written, `I saved a summary in the same folder: ${summary}.`);
}

/** Finds the full path of a folder in the message. A path with spaces has to be in quotes. */
function folderIn(message: string): string | undefined {
  const [, quoted, bare] = /"((?:\/|[a-z]:\\)[^"]*)"|(?:^|\s)((?:\/|[a-z]:\\)\S*)/i.exec(message) ?? [];
  return quoted ?? bare?.replace(/[.,!?]+$/, '');
}

function told(act: string, outcome: Outcome, success: string): Speech {
  return { say: outcome.status === 'completed' ? success : `I couldn’t ${act}. ${whyNot(outcome)}` };
}
