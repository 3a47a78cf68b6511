/** The AI programs that the app knows: how to check their sign-in and how to give them a task. */
import { asFields } from '../../foundation/outside-values.ts';
import { parsed } from '../../shared/json-text.ts';
import type { RunCard } from '../../shared/records/approval.ts';

export type Access = RunCard['access'];

export interface KnownProgram {
  /** The program's id, which is also the name of its executable. */
  id: string;
  name: string;
  maker: string;
  good_at: string;
  /** Asks the program whether it is signed in. `read` returns null if the program's answer doesn't tell. */
  status?: { args: string[]; read(answer: { code: number; stdout: string }): boolean | null };
  signInArgs: string[];
  /** Whether the program can continue an earlier session. */
  resumes: boolean;
  /** The command-line arguments for a job. The task isn't among them: it is sent to the program's standard input. */
  args(job: JobArguments): string[];
}

/** Texts that don't apply to the job are empty. */
interface JobArguments {
  access: Access;
  extraDirs: readonly string[];
  model: string;
  sessionId: string;
  mcpConfig: string;
  lastFile: string;
}

export const BRIDGE_NAME = 'zevovozo_conversation';
const BRIDGE_TOOLS = ['read_conversation', 'tell_owner'].map((tool) => `mcp__${BRIDGE_NAME}__${tool}`);

export const KNOWN: KnownProgram[] = [
  {
    id: 'claude',
    name: 'Claude Code',
    maker: 'Anthropic',
    good_at:
      'long multi-step work on files and code, research, writing, building and running scripts, video with code (Remotion, HyperFrames, ffmpeg), using the MCP servers and skills the owner set up for it',
    status: {
      args: ['auth', 'status'],
      read({ stdout }) {
        const status = parsed(stdout);
        return status === undefined ? null : Boolean(asFields(status).loggedIn);
      },
    },
    signInArgs: ['auth', 'login'],
    resumes: true,
    args: ({ access, extraDirs, mcpConfig, model, sessionId }) => [
      ...['-p', '--output-format', 'stream-json', '--verbose'],
      ...['--permission-mode', { read: 'default', edit: 'acceptEdits', full: 'bypassPermissions' }[access]],
      ...extraDirs.flatMap((folder) => ['--add-dir', folder]),
      ...(mcpConfig ? ['--mcp-config', mcpConfig, '--allowedTools', BRIDGE_TOOLS.join(',')] : []),
      ...option('--model', model),
      ...option('--resume', sessionId),
    ],
  },
  {
    id: 'codex',
    name: 'Codex',
    maker: 'OpenAI',
    good_at: 'coding work in a folder, scripts, data processing',
    status: { args: ['login', 'status'], read: ({ code }) => (code === -1 ? null : code === 0) },
    signInArgs: ['login'],
    resumes: false,
    args: ({ access, lastFile, model }) => [
      ...['exec', '--json', '--skip-git-repo-check'],
      ...['-s', { read: 'read-only', edit: 'workspace-write', full: 'danger-full-access' }[access]],
      ...['--output-last-message', lastFile],
      ...option('-m', model),
      '-',
    ],
  },
  {
    id: 'gemini',
    name: 'Gemini CLI',
    maker: 'Google',
    good_at: 'research with Google search, long documents, coding work in a folder',
    signInArgs: [],
    resumes: false,
    args: ({ access, model }) => [
      ...['--output-format', 'json'],
      ...['--approval-mode', { read: 'default', edit: 'auto_edit', full: 'yolo' }[access]],
      ...option('-m', model),
      ...['-p', 'Do the task given above.'],
    ],
  },
];

export const knownProgram = (id: string) => KNOWN.find((program) => program.id === id);

export const accessOf = (asked: unknown): Access => (asked === 'read' || asked === 'full' ? asked : 'edit');

const option = (name: string, value: string) => (value ? [name, value] : []);
