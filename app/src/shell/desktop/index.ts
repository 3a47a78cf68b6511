import type { DesktopApp, OpenedDesktop } from './services.ts';

export type { OpenedDesktop };

/** Opens the services of this system's desktop. Doesn't wait until the services answer. */
export async function openDesktop(app: DesktopApp): Promise<OpenedDesktop> {
  // imported here and not at the top, because the app has to wait for its browser here anyway
  if (process.platform === 'win32') return (await import('./microsoft.ts')).openMicrosoftDesktop(app);
  if (process.platform === 'darwin') return (await import('./macos.ts')).openMacDesktop(app);
  return (await import('./linux.ts')).openLinuxDesktop(app);
}
