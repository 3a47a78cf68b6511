import type { DesktopApp, OpenedDesktop } from './services.ts';

export type { OpenedDesktop };

/** The desktop's own services. None of them is waited for: a tray or a bus that answers late is there later. */
export async function openDesktop(app: DesktopApp): Promise<OpenedDesktop> {
  // read only now, while the browser starts
  if (process.platform === 'win32') return (await import('./microsoft.ts')).openMicrosoftDesktop(app);
  if (process.platform === 'darwin') return (await import('./macos.ts')).openMacDesktop(app);
  return (await import('./linux.ts')).openLinuxDesktop(app);
}
