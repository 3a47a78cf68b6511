import { openLinuxDesktop } from './linux.ts';
import { openMacDesktop } from './macos.ts';
import { openMicrosoftDesktop } from './microsoft.ts';
import type { DesktopApp, OpenedDesktop } from './services.ts';

export type { OpenedDesktop };

/** The desktop's own services. None of them is waited for: a tray or a bus that answers late is there later. */
export async function openDesktop(app: DesktopApp): Promise<OpenedDesktop> {
  if (process.platform === 'win32') return openMicrosoftDesktop(app);
  if (process.platform === 'darwin') return openMacDesktop(app);
  return openLinuxDesktop(app);
}
