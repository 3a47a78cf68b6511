/**
 * The two steps of a full install that need Windows. The scripts are constant, read their values from environment
 * variables, and contain no double quotes, which a command line would remove. Neither has been run on Windows yet.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { powerShell } from '../foundation/find-program.ts';
import { asFields, textOrJson } from '../foundation/outside-values.ts';

export interface SignatureVerdict {
  status: string;
  /** The subject of the signer's certificate. */
  subject: string;
}

const quietly = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'];

export const SIGNATURE_SCRIPT = [
  `$ErrorActionPreference = 'Stop'`,
  `[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false`,
  `$signature = Get-AuthenticodeSignature -LiteralPath $env:QV_INSTALLER_FILE`,
  `$verdict = @{ status = [string]$signature.Status; subject = [string]$signature.SignerCertificate.Subject }`,
  `$verdict | ConvertTo-Json -Compress`,
].join('; ');

/** Runs the installer, and then starts the installed app. If it isn't found, starts the program that ran before. */
export const AFTER_EXIT_SCRIPT = [
  `$ErrorActionPreference = 'SilentlyContinue'`,
  `Wait-Process -Id ([int]$env:QV_WAIT_PID) -Timeout 120`,
  `Start-Sleep -Seconds 2`,
  // without "-Wait", which would also wait for an app that the installer starts
  `try { $setup = Start-Process -FilePath $env:QV_INSTALLER_FILE -PassThru; $setup.WaitForExit() } catch { $setup = $null }`,
  `$program = $null`,
  `$entries = Get-ItemProperty -Path 'HKCU:\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\*'`,
  `foreach ($entry in $entries) { if (($entry.DisplayName -like 'Zevovozo Desktop*') -and $entry.InstallLocation) { ` +
    `$found = Join-Path $entry.InstallLocation 'Zevovozo Desktop.exe'; ` +
    `if (Test-Path -LiteralPath $found) { $program = $found } } }`,
  `$quote = [string][char]34`,
  `if ($program) { Start-Process -FilePath $program } elseif (Test-Path -LiteralPath $env:QV_RESTART_EXE) { ` +
    `Start-Process -FilePath $env:QV_RESTART_EXE -ArgumentList ($quote + $env:QV_RESTART_ENTRY + $quote) }`,
].join('; ');

export async function readSignature(file: string): Promise<SignatureVerdict> {
  if (process.platform !== 'win32') throw new Error('signature checks need Windows');
  try {
    const { stdout } = await promisify(execFile)(powerShell(), [...quietly, '-Command', SIGNATURE_SCRIPT], {
      env: { ...process.env, QV_INSTALLER_FILE: file },
      windowsHide: true,
      timeout: 60_000,
    });
    const { status, subject } = asFields(JSON.parse(stdout.trim()));
    return { status: textOrJson(status), subject: textOrJson(subject) };
  } catch (cause) {
    throw new Error('Windows could not read the installer signature', { cause });
  }
}

/** Starts a script that waits until this process has ended, runs the installer and starts the app again. */
export async function launchAfterExit(file: string): Promise<void> {
  if (process.platform !== 'win32') throw new Error('the installer runs on Windows only');
  const runner = spawn(powerShell(), [...quietly, '-WindowStyle', 'Hidden', '-Command', AFTER_EXIT_SCRIPT], {
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
    env: {
      ...process.env,
      QV_WAIT_PID: String(process.pid),
      QV_INSTALLER_FILE: file,
      QV_RESTART_EXE: process.execPath,
      QV_RESTART_ENTRY: process.argv[1],
    },
  });
  await once(runner, 'spawn');
  runner.unref();
}
