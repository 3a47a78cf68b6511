/** The facts that this computer sends to the platform: its build, capabilities and permission mode. */
import { execFile } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { readJson } from '../foundation/json-file.ts';
import { ACTION_KINDS } from '../shared/action-kinds.ts';
import type { BuildView } from '../shared/records/basics.ts';
import type { PublicPolicy } from '../shared/records/permission.ts';
import { enabled, view } from './capability-switches.ts';
import { loadConfig } from './settings-record.ts';

/** The version of the protocol for actions on this computer. */
export const PROTOCOL_VERSION = 2;

interface BuildIdentity {
  build_sha: string;
  built_at: string;
  source: 'package' | 'git' | 'unknown';
}

interface Build {
  /** The app's folder. A packaged build has `build-info.json` in it; in a checkout, git tells its revision. */
  appFolder: string;
  appVersion: string;
  /** The version of the browser in which the app's pages run; "" until the browser is ready. */
  shellVersion: () => string;
  /** Whether the app is able to use the keyboard and mouse on this desktop. */
  controlsComputer?: () => boolean;
  /** The part of the owner's permission policy that the platform may know. */
  policy?: () => PublicPolicy;
}

let build: Build = { appFolder: '', appVersion: '', shellVersion: () => '' };
let identity: BuildIdentity = { build_sha: '', built_at: '', source: 'unknown' };

export function openBuildIdentity(opened: Build) {
  build = opened;
  identity = packagedIdentity([build.appFolder, dirname(fileURLToPath(import.meta.url))]);
  if (!identity.build_sha) askGit(build.appFolder);
}

/** The build's facts. In a checkout the revision is missing for a moment after the start, until git has answered. */
export function readBuildInfo(): Readonly<BuildIdentity> {
  return identity;
}

/** Version of the running app, empty when unknown. */
export function appVersion(): string {
  return build.appVersion;
}

export function capabilities() {
  const computer_input = build.controlsComputer?.() ?? false;
  const readsControls = computer_input && loadConfig().ui_automation !== false;
  return {
    os: process.platform,
    arch: process.arch,
    shell_version: build.shellVersion(),
    computer_input,
    displays_addressable: true,
    ui_automation: readsControls,
    multi_step: readsControls && enabled('multi_step'),
  };
}

/** The body of a device's registration and of its heartbeat. */
export function handshake(runningVersion: string) {
  const policy = build.policy?.();
  return {
    app_version: runningVersion,
    protocol_version: PROTOCOL_VERSION,
    build_sha: identity.build_sha,
    supported_kinds: Object.keys(ACTION_KINDS),
    capabilities: {
      ...capabilities(),
      permission_mode: policy?.mode ?? 'ask',
      bypass_until: policy?.bypass_until ?? 0,
      work_folders: policy?.work_folders ?? [],
      confined_to_work_folders: policy?.confined_to_work_folders ?? false,
    },
  };
}

export function buildView(): BuildView {
  return {
    version: build.appVersion,
    platform: process.platform,
    arch: process.arch,
    features: view(),
    build_sha: identity.build_sha,
    built_at: identity.built_at,
    build_source: identity.source,
    protocol_version: PROTOCOL_VERSION,
    supported_kinds: Object.keys(ACTION_KINDS),
    shell_version: build.shellVersion(),
  };
}

function packagedIdentity(folders: string[]): BuildIdentity {
  for (const folder of folders) {
    const info = readJson(join(folder, 'build-info.json'));
    if (info === undefined) continue;
    const { build_sha, built_at } = Object(info) as Record<string, unknown>;
    return { build_sha: String(build_sha || ''), built_at: String(built_at || ''), source: 'package' };
  }
  return { build_sha: '', built_at: '', source: 'unknown' };
}

function askGit(folder: string) {
  execFile(
    'git',
    ['rev-parse', 'HEAD'],
    { cwd: folder, timeout: 3000, windowsHide: true },
    (failure, output) => {
      const revision = output.trim();
      if (!failure && /^[0-9a-f]{40}$/.test(revision)) {
        identity = { build_sha: revision, built_at: '', source: 'git' };
      }
    },
  );
}
