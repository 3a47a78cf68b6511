// Replaces the three AI programs that the app supports, which need accounts with their makers.
// Usage: `stand-in.mjs <program> <state folder> <arguments…>`. It refuses every argument that the app shouldn't pass.
// Words in the task choose a scene: "hang" never ends, "flood" prints without pause.
import { spawn } from 'node:child_process';
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';

const [name, stateFolder, ...args] = process.argv.slice(2);
const line = args.map((arg) => `<${arg}>`).join('');
const signedOut = join(stateFolder, `${name}.signed-out`);
const print = (value) => console.log(JSON.stringify(value));
const any = '<[^>]+>';

const programs = {
  claude: {
    signIn: '<auth><login>',
    status: ['<auth><status>', () => print({ loggedIn: !existsSync(signedOut) })],
    task: `<-p><--output-format><stream-json><--verbose><--permission-mode><(default|acceptEdits|bypassPermissions)>(<--add-dir>${any})*(<--mcp-config>${any}<--allowedTools>${any})?(<--model>${any})?(<--resume>${any})?`,
    step: (step) => print({ type: 'assistant', message: { content: [{ type: 'text', text: step }] } }),
    answer: (result) => print({ type: 'result', result, session_id: 'practice-session', num_turns: 2 }),
  },
  codex: {
    signIn: '<login>',
    status: ['<login><status>', () => (process.exitCode = existsSync(signedOut) ? 1 : 0)],
    task: `<exec><--json><--skip-git-repo-check><-s><(read-only|workspace-write|danger-full-access)><--output-last-message>${any}(<-m>${any})?<->`,
    step: (step) => print({ type: 'item.completed', item: { text: step } }),
    answer: (answer) => writeFileSync(valueOf('--output-last-message'), answer),
  },
  gemini: {
    signIn: '',
    task: `<--output-format><json><--approval-mode><(default|auto_edit|yolo)>(<-m>${any})?<-p><Do the task given above.>`,
    step: (step) => console.error(step),
    answer: (response) => print({ response }),
  },
};

const program = programs[name];
const access = new RegExp(`^${program.task}$`).exec(line)?.[1];
if (line === program.signIn) {
  rmSync(signedOut, { force: true });
  console.log(`The practice ${name} is signed in.`);
  await pause(1500);
} else if (line === program.status?.[0]) program.status[1]();
else if (access) await work(await text(process.stdin));
else {
  console.error(`unknown arguments: ${args.join(' ')}`);
  process.exitCode = 2;
}

async function work(brief) {
  writeFileSync(join(stateFolder, `${name}.last.json`), JSON.stringify({ args, brief, cwd: process.cwd() }));
  program.step('Reading the task.');
  while (/\bflood\b/.test(brief)) {
    program.step('Still thinking. '.repeat(200));
    await new Promise((drained) => (name === 'gemini' ? process.stderr : process.stdout).write('', drained));
  }
  if (/\bhang\b/.test(brief)) {
    const helper = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
    return program.step(`Waiting in processes ${process.pid} ${helper.pid}`);
  }

  const conversation = await talkToOwner('I’ve read the task and started on it.');
  const mayWrite = !['default', 'read-only'].includes(access);
  if (mayWrite) writeFileSync(`practice-${name}.md`, `# Result\n\nMade at ${new Date().toISOString()}.\n`);
  program.answer(`I’m done. The conversation had ${conversation.length} characters.`);
}

/** Sends the owner a note, and returns the text of the conversation. */
async function talkToOwner(note) {
  const { QV_NOTES_FILE, QV_CONVERSATION_FILE } = process.env;
  if (!args.includes('--mcp-config')) {
    if (QV_NOTES_FILE) appendFileSync(QV_NOTES_FILE, `${note}\n`);
    return QV_CONVERSATION_FILE ? readFileSync(QV_CONVERSATION_FILE, 'utf8') : '';
  }
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js');
  const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js');
  const { mcpServers } = JSON.parse(readFileSync(valueOf('--mcp-config'), 'utf8'));
  const client = new Client({ name: 'stand-in', version: '1' });
  await client.connect(new StdioClientTransport(mcpServers.zevovozo_conversation));
  const { tools } = await client.listTools();
  program.step(`I have the tools ${tools.map((tool) => tool.name).join(' and ')}.`);
  const { content } = await client.callTool({ name: 'read_conversation', arguments: {} });
  await client.callTool({ name: 'tell_owner', arguments: { text: note } });
  await client.close();
  return content[0].text;
}

function valueOf(option) {
  return args[args.indexOf(option) + 1];
}
