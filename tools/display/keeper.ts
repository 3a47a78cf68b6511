// Stays in the background with all that a display runs, and carries out the commands that arrive at its socket.
import { createServer } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { messageOf } from '../../app/src/shared/error-mark.ts';
import { commandsOn } from './commands.ts';
import { openStage } from './stage.ts';

const forgottenAfterMs = 20 * 60_000;
const longestCommandMs = 90_000;
const longestStartMs = 120_000;

const { values: options } = parseArgs({
  options: {
    language: { type: 'string' },
    theme: { type: 'string' },
    size: { type: 'string' },
    screen: { type: 'string', default: '1440x900' },
    'signed-out': { type: 'boolean' },
    installed: { type: 'boolean' },
    'no-tray': { type: 'boolean' },
  },
});
const { socket, ...paths } = JSON.parse(process.env['DISPLAY_PATHS']!) as Record<
  'folder' | 'build' | 'socket',
  string
>;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1));

// The command `stop` needs this process's socket, which may not exist yet. So this process also ends by itself if the
// start takes too long or the command that began it has ended.
function giveUp() {
  console.error('The start was cut short, or took too long.');
  process.exit(1);
}
const startLimit = setTimeout(giveUp, longestStartMs);
process.once('disconnect', giveUp);

const stage = await openStage({
  ...paths,
  screen: options.screen,
  signedOut: options['signed-out'] === true,
  installed: options.installed === true,
  hasTray: !options['no-tray'],
});
const commands = commandsOn(stage);
for (const name of ['language', 'theme', 'size'] as const) {
  if (options[name]) await commands[name]!(options[name]);
}

clearTimeout(startLimit);
process.off('disconnect', giveUp);
const forgotten = setTimeout(() => void carryOut('stop', []).finally(() => process.exit()), forgottenAfterMs);

createServer({ allowHalfOpen: true }, (line) => {
  let asked = '';
  line.setEncoding('utf8').on('data', (part: string) => (asked += part));
  line.on('error', () => {}); // the command's process has ended without waiting for the answer
  line.on('end', async () => {
    if (!asked) return line.destroy(); // the command's process ended before it sent the command
    forgotten.refresh();
    const [name = '', ...words] = JSON.parse(asked) as string[];
    const answer = await carryOut(name, words).then(
      (said) => ({ said }),
      (failure: unknown) => ({ failure: messageOf(failure) }),
    );
    line.end(JSON.stringify(answer), () => name === 'stop' && process.exit());
  });
}).listen(socket, () => process.send?.('ready'));

async function carryOut(name: string, words: string[]) {
  if (!Object.hasOwn(commands, name)) throw new Error(`There is no command "${name}"; \`help\` lists them.`);
  const tooLate = pause(longestCommandMs).then(() =>
    Promise.reject(new Error(`"${name}" got no answer in time.`)),
  );
  return Promise.race([commands[name]!(...words), tooLate]);
}
