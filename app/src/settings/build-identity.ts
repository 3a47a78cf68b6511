/** What this computer tells the platform about itself: the build, what it can do, and how far agents may go. */
import { execFile } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { readJson } from '../foundation/json-file.ts';
import type { BuildView } from '../shared/records/basics.ts';
import type { PublicPolicy } from '../shared/records/permission.ts';
import { enabled, view } from './capability-switches.ts';
import { loadConfig } from './settings-record.ts';

/** Version of the way actions come here and are reported. */
export const PROTOCOL_VERSION = 2;

/** Every kind of action there is, in the order in which the platform gets them. */
export const SUPPORTED_KINDS = [
  'notify',
  'screenshot',
  'read_file',
  'list_dir',
  'open_url',
  'open_path',
  'run_command',
  'write_file',
  'download_file',
  'clipboard_read',
  'clipboard_write',
  'find_files',
  'read_document',
  'edit_file',
  'search_text',
  'command_output',
  'command_stop',
  'view_page',
  'video_probe',
  'video_render',
  'agents_list',
  'agent_run',
  'agent_output',
  'agent_stop',
  'agent_signin',
  'mcp_call',
  'control_session',
  'control_step',
  'control_end',
] as const;

export interface BuildIdentity {
  build_sha: string;
  built_at: string;
  source: 'package' | 'git' | 'unknown';
}

interface Build {
  /** Holds `build-info.json` in a packaged build; in a checkout git is asked here. */
  appFolder: string;
  appVersion: string;
  /** Empty until the shell is ready. */
  shellVersion: () => string;
  /** The kinds of action that can be executed here. */
  executors?: () => readonly string[];
  /** Whether a program may use the owner's keyboard and mouse on this desktop. */
  controlsComputer?: () => boolean;
  /** What the platform may know of the owner's policy now. */
  policy?: () => PublicPolicy;
}

let build: Build = { appFolder: '', appVersion: '', shellVersion: () => '' };
let identity: BuildIdentity = { build_sha: '', built_at: '', source: 'unknown' };

export function openBuildIdentity(opened: Build) {
  build = opened;
  identity = packagedIdentity([build.appFolder, dirname(fileURLToPath(import.meta.url))]);
  if (!identity.build_sha) askGit(build.appFolder);
}

/** What is known so far: git answers a moment after the start. */
export function readBuildInfo(): Readonly<BuildIdentity> {
  return identity;
}

/** Version of the running app, empty when unknown. */
export function appVersion(): string {
  return build.appVersion;
}

/** The kinds of action that this build executes. */
function supportedKinds(): string[] {
  const executed = build.executors?.() ?? [];
  return SUPPORTED_KINDS.filter((kind) => executed.includes(kind));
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
    supported_kinds: supportedKinds(),
    capabilities: {
      ...capabilities(),
      permission_mode: policy?.mode ?? 'ask',
      bypass_until: policy?.bypass_until ?? 0,
      work_folders: policy?.work_folders ?? [],
      confined_to_work_folders: policy?.confined_to_work_folders ?? false,
    },
  };
}

/** What the window may know of this build. */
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
    supported_kinds: supportedKinds(),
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
