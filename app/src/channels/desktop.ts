/** The tray, pictures of the screen, quitting, and agents that control a browser or the computer. */
import { dataAddress } from '../foundation/data-address.ts';
import { deviceChanged } from '../foundation/event-hub.ts';
import { controlSessions, stopAll } from '../local-actions/control/live-sessions.ts';
import { settleChange } from '../platform/change-register.ts';
import { capabilities } from '../settings/build-identity.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import { shell } from '../shell/index.ts';
import { hearRepetition } from '../windows/repeat-question.ts';
import { hearEnding, noteUnsavedWork } from '../windows/unsaved-work.ts';
import { answer } from './registry.ts';

export function registerDesktopChannels() {
  answer('screen:capture', captureScreen);
  answer('app:has-tray', () => shell.desktop.tray.available());
  // the app quits after the page has got its answer
  answer('app:quit', () => void setImmediate(() => shell.app.quit()));
  answer('app:unsaved-work', noteUnsavedWork);
  answer('app:answer-ending', hearEnding);
  answer('platform:repeat', hearRepetition);
  answer('platform:settle', settleChange);
  answer('control:state', controlSessions);
  answer('control:stop', async () => {
    await stopAll('stopped_by_owner');
    return true;
  });
  answer('control:options', controlOptions);
  answer('control:set-options', (next) => {
    if (typeof next?.ui_automation === 'boolean') saveConfig({ ui_automation: next.ui_automation });
    deviceChanged.tell();
    return controlOptions();
  });
}

/** A picture of the primary display; of the first display if there is none of the primary one. */
async function captureScreen() {
  const { screens } = shell.desktop;
  const pictures = await screens.pictures({ maxWidth: 1920, maxHeight: 1200 });
  const primary = screens.displays().find((display) => display.primary);
  const picture = pictures.find(({ displayId }) => displayId === primary?.id) ?? pictures[0];
  if (!picture) throw new Error('no screen available');
  return dataAddress(picture.type, picture.bytes);
}

const controlOptions = () => ({
  supported: capabilities().computer_input,
  ui_automation: loadConfig().ui_automation !== false,
});
