// The desktop services on macOS. Missing services answer "not available". This code has never run on macOS yet.
import { existsSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { replaceFile } from '../../foundation/json-file.ts';
import type { Choice } from '../../shared/chooser.ts';
import type { Notice, NoticeOutcome, Question, ScreenDisplay } from '../types.ts';
import { existingPath, openFile, openMailAddress, openWebAddress } from './opener.ts';
import { noPower, noScreens, noShortcuts, noTray, type DesktopApp, type OpenedDesktop } from './services.ts';
import { noWhenWithdrawn, readWritten, runProgram } from './system-program.ts';

const opener = '/usr/bin/open';

export function openMacDesktop({ id, program }: DesktopApp): OpenedDesktop {
  const agent = join(homedir(), 'Library', 'LaunchAgents', `${id}.plist`);
  return {
    display: null,
    desktop: {
      tray: noTray,
      shortcuts: noShortcuts,
      notices: { show: showNotice },
      openAddress: (address) => openWebAddress(address, opener),
      beginMail: (address) => openMailAddress(address, opener),
      openPath: (path) => openFile(path, opener),
      showInFolder: async (path) => void (await runProgram(opener, ['-R', await existingPath(path)])),
      trash,
      startAtLogin: {
        isOn: () => existsSync(agent),
        set(on, args) {
          if (on) replaceFile(agent, launchAgent(id, [program.command, ...program.args, ...args]));
          else rmSync(agent, { force: true });
        },
      },
    },
    dialogs: { question, choose },
    screens: { ...noScreens, shoot: (displays) => Promise.all(displays.map(shoot)) },
    power: noPower,
    stop() {},
  };
}

/** Runs a script, which gets its values in the variable `given`. Never insert values into the script's text. */
async function runScript(script: string, given: object, signal?: AbortSignal): Promise<unknown> {
  const whole = `function run([text]) {
    const given = JSON.parse(text);
    const app = Application.currentApplication();
    app.includeStandardAdditions = true;
    try {
      return JSON.stringify((() => { ${script} })() ?? null);
    } catch (failure) {
      if (failure.errorNumber === -128) return 'null'; // the owner cancelled
      throw failure;
    }
  }`;
  const args = ['-l', 'JavaScript', '-e', whole, JSON.stringify(given)];
  return JSON.parse(await runProgram('/usr/bin/osascript', args, { signal }));
}

/** Shows a notice. `onClick` is never called, since scripts aren't told about clicks. */
function showNotice({ title, body }: Notice): Promise<NoticeOutcome> {
  return runScript('app.displayNotification(given.body, { withTitle: given.title })', { title, body }).then(
    () => ({ shown: true }),
    (failure: Error) => ({ shown: false, reason: 'refused', detail: failure.message }),
  );
}

function question({ title, message, detail, yes, no, signal }: Question): Promise<boolean> {
  const options = { withTitle: title, buttons: yes ? [yes, no] : [no], defaultButton: no, cancelButton: no };
  const script = 'app.activate(); return app.displayDialog(given.text, given.options).buttonReturned';
  return runScript(script, { text: `${message}\n\n${detail}`, options }, signal).then(
    (pressed) => pressed === yes,
    noWhenWithdrawn(signal),
  );
}

const choosers = {
  folder: '[app.chooseFolder()]',
  files: 'app.chooseFile({ multipleSelectionsAllowed: true })',
  save: '[app.chooseFileName({ defaultName: given.name, defaultLocation: Path(given.folder) })]',
};

async function choose(choice: Choice): Promise<string[]> {
  const path = choice.kind === 'save' ? choice.suggestedPath : '';
  const script = `app.activate(); return ${choosers[choice.kind]}.map(String)`;
  const chosen = await runScript(script, { name: basename(path), folder: dirname(path) });
  return Array.isArray(chosen) ? chosen.map(String) : [];
}

async function trash(path: string) {
  const script =
    'return $.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError($.NSURL.fileURLWithPath(given.path), null, null)';
  if (!(await runScript(script, { path }))) throw new Error(`${path} was not moved to the Trash`);
}

async function shoot({ id, bounds: { x, y, width, height } }: ScreenDisplay) {
  const bytes = await readWritten('screen.png', (file) =>
    runProgram('/usr/sbin/screencapture', ['-x', `-R${x},${y},${width},${height}`, file], {
      timeout: 15_000,
    }),
  );
  return { displayId: id, bytes };
}

function launchAgent(id: string, command: string[]): string {
  const escape = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  const words = command.map((word) => `<string>${escape(word)}</string>`);
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>${id}</string>
<key>ProgramArguments</key><array>${words.join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
}
