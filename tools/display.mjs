// `npm run display`: the app on a display of its own, tried with real keys and a real mouse. `start` starts the keeper
// (`display/keeper.ts`), a process in the background that carries out all other commands.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, openSync, readFileSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { installMissing, installPracticeDesktop } from './install.mjs';
import { root } from './run.mjs';

const help = `node tools/display.mjs [--name NAME] COMMAND [+ COMMAND …]

start [--language he] [--theme light] [--size 900x600] [--screen 1440x900] [--signed-out] [--no-tray]
      [--installed]         an installation that takes updates: "control publish kind=good"; its restarts are followed
stop                        ends all of it; the pictures stay until the next start
restart [--build]           quits the app and starts it on the same profile; --build takes your changes along
launch [--hidden]           starts it as its icon or a login would: a second launch, or a first after "tray Quit"

key KEYS …                  as xdotool names them: ctrl+comma Escape shift+Tab
type TEXT
click PLACE                 also: double-click, right-click, middle-click, hover
drag PLACE PLACE
wheel PLACE NOTCHES         downwards; upwards when negative
xdotool ARGUMENTS …         anything else, such as keydown ctrl
wait SECONDS | wait THING   for a thing up to 20 seconds

picture [NAME] [X,Y,W,H]    of the whole screen, or of a part; prints the file
find THING                  its places on the screen
controls                    all that can be clicked, with places
text [THING]                what it says; else all that the main window says
windows                     those of the window manager, the top one last
run SCRIPT                  in the main window's page; prints the result

language he | theme light | size 900x600 | size full
tray [ENTRY | click]        lists the tray's menu, or uses it
control [PATH [NAME=VALUE …]]   lists the forms of the practice platform's control page, or sends one
status                      addresses, folders, what the app had opened, and its output

A THING is a text, a control's name or a CSS selector (#id, .class, [attribute], css=…), in any window of the app;
THING@2 is the second of its kind. A PLACE is a THING or X,Y.`;

const words = process.argv.slice(2);
const name = words[0] === '--name' ? words.splice(0, 2)[1] : 'first';
if (!/^[\w-]+$/.test(name ?? '')) fail('A name is made of letters, digits and dashes.');
process.chdir(root);
const folder = join(root, '.local', 'display', name);
/**
 * The display runs a copy of the build, since other commands may replace the build. The copy lies at the same depth,
 * because its code reads files in the folders above it.
 */
const buildCopy = join(root, '.local', `display-build-${name}`);
const socket = join('.local', 'display', name, 'socket'); // the system limits the length of a socket's path

if (!words.length || /^(--)?help$/.test(words[0])) console.log(help);
else for (const command of splitAtPlus(words)) await carryOut(command);

function splitAtPlus(all) {
  const commands = [[]];
  for (const word of all) word === '+' ? commands.push([]) : commands.at(-1).push(word);
  return commands;
}

async function carryOut(command) {
  if (command[0] === 'start') await startKeeper(command.slice(1));
  if (command[0] === 'restart' && command.includes('--build')) await copyFreshBuild();
  const answer = await askKeeper(command[0] === 'start' ? ['status'] : command);
  if (!answer) fail('No display runs under this name. Begin with `start`.');
  if (answer.failure) fail(answer.failure);
  if (answer.said) console.log(answer.said);
}

/** Sends a command to the keeper and returns the answer. Returns null if no keeper is running. */
async function askKeeper(command) {
  const line = connect(socket).end(JSON.stringify(command));
  return text(line).then(JSON.parse, () => null);
}

async function startKeeper(options) {
  if (await askKeeper(['status']))
    fail('This display runs already: `stop` it, or give the new one a --name.');
  process.env.QV_BROWSER = await installMissing();
  const missing = await installPracticeDesktop();
  if (missing.length) fail(`This needs Linux with the packages ${missing.join(', ')}.`);
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  await copyFreshBuild();
  const log = openSync(join(folder, 'log'), 'a');
  const keeper = fork(join(root, 'tools', 'display', 'keeper.ts'), options, {
    execArgv: ['--import', './tools/typescript.mjs'],
    env: { ...process.env, DISPLAY_PATHS: JSON.stringify({ folder, build: buildCopy, socket }) },
    detached: true,
    stdio: ['ignore', log, log, 'ipc'],
  });
  const [word] = await Promise.race([once(keeper, 'message'), once(keeper, 'exit')]);
  if (word !== 'ready') fail(`The display did not start:\n${readFileSync(join(folder, 'log'), 'utf8')}`);
  keeper.disconnect();
  keeper.unref();
}

async function copyFreshBuild() {
  const { build, buildFolder } = await import('./build.mjs');
  await build();
  cpSync(buildFolder, buildCopy, { recursive: true });
}

function fail(reason) {
  console.error(reason);
  process.exit(1);
}
