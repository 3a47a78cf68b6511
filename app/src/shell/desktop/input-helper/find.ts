// Finds the helper program that controls mouse and keyboard. Only X11 and Windows allow such a program.
import { join } from 'node:path';
import { powerShell } from '../../../foundation/find-program.ts';
import type { InputHelper } from '../../types.ts';

export function findInputHelper(buildFolder: string, headless: boolean): InputHelper | null {
  const { env, platform } = process;
  const chosen = env['QV_DESKTOP_CONTROL_HELPER'];
  if (chosen) return { program: process.execPath, args: [chosen] };
  if (headless) return null;
  if (platform === 'win32') {
    const script = join(buildFolder, 'assets', 'control.ps1');
    return { program: powerShell(), args: ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', script] };
  }
  const isX11 = platform === 'linux' && env['DISPLAY'] && !env['WAYLAND_DISPLAY'];
  return isX11 ? { program: process.execPath, args: [join(buildFolder, 'input-helper.mjs')] } : null;
}
