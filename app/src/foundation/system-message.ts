// Shows a message to the owner when the app can't open a window, by whatever program the system has. The message stays
// when this process ends.
import { spawn } from 'node:child_process';
import { inTime } from './in-time.ts';

type CommandLine = [program: string, ...args: string[]];

/** A program that still runs after this time has shown its window. */
const FAILS_WITHIN_MS = 1500;

export const SYSTEM_MESSAGE_SCRIPT = `Add-Type -AssemblyName System.Windows.Forms
[void][Windows.Forms.MessageBox]::Show($env:QV_TEXT, $env:QV_TITLE, 'OK', 'Warning')`;

/** Shows a message to the owner. False if no program could show it. */
export async function showSystemMessage(title: string, text: string): Promise<boolean> {
  for (const line of waysToSay(title, text))
    if (await begins(line, { QV_TITLE: title, QV_TEXT: text })) return true;
  return false;
}

/** The command lines that can show the message, best first. None writes to the disk, which may be full. */
function waysToSay(title: string, text: string): CommandLine[] {
  if (process.platform === 'win32') {
    const script = Buffer.from(SYSTEM_MESSAGE_SCRIPT, 'utf16le').toString('base64');
    return [['powershell.exe', '-NoProfile', '-WindowStyle', 'Hidden', '-EncodedCommand', script]];
  }
  if (process.platform === 'darwin') {
    const script = ['on run words', 'display alert (item 1 of words) message (item 2 of words)', 'end run'];
    return [['osascript', ...script.flatMap((line) => ['-e', line]), title, text]];
  }
  const notices = 'org.freedesktop.Notifications';
  const call = [
    '--session',
    '--dest',
    notices,
    '--object-path',
    '/org/freedesktop/Notifications',
    '--method',
  ];
  const untilClosed = ['{"urgency": <byte 2>}', '0'];
  return [
    ['zenity', '--warning', '--no-markup', '--width=440', `--title=${title}`, `--text=${text}`],
    ['kdialog', '--title', title, '--sorry', text],
    ['gdbus', 'call', ...call, `${notices}.Notify`, title, '0', '', title, text, '[]', ...untilClosed],
    ['notify-send', '--urgency=critical', title, text],
    ['xmessage', '-center', '-title', title, text],
  ];
}

function begins([program, ...args]: CommandLine, words: NodeJS.ProcessEnv): Promise<boolean> {
  const env = { ...process.env, ...words };
  const child = spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true, env });
  const failed = new Promise<boolean>((resolve) => {
    child.once('error', () => resolve(true)).once('exit', (code) => resolve(code !== 0));
  });
  return inTime(FAILS_WITHIN_MS, failed).then((hasFailed) => {
    child.unref();
    return !hasFailed;
  });
}
