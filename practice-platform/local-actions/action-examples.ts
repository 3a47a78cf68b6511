// Example payloads for each kind of action, for trying it by hand.
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ActionKind } from '../../app/src/shared/action-kinds.ts';
import { film, filmPath } from '../films/film-files.ts';
import { breadPlan, servedPlan } from '../films/plans.ts';

export function actionExamples(platformAddress: string): Record<ActionKind, object> {
  const folder = join(homedir(), 'Downloads');
  // without an encoder these files stay missing
  for (const name of ['footage.mp4', 'turned.mp4'] as const) film(name).catch(() => {});
  const report = join(folder, 'practice-report.md');
  return {
    clipboard_write: { text: 'Order 1042: 20 kg of rye flour, to be delivered on Monday.' },
    clipboard_read: {},
    notify: { title: 'The flour has arrived', body: 'Twenty sacks are at the back door.' },
    screenshot: {},
    open_url: { url: platformAddress },
    open_path: { path: folder },

    write_file: {
      filename: 'practice-report.md',
      content: '# This week\n\nBread sold well.\n',
      overwrite: false,
    },
    edit_file: { path: report, edits: [{ old_text: 'Bread', new_text: 'Rye bread' }] },
    read_file: { path: report },
    list_dir: { path: folder },
    find_files: { root: folder, name_glob: '*.md' },
    search_text: { root: folder, query: 'bread' },
    download_file: { url: `${platformAddress}/practice/files/practice-invoice.pdf` },
    read_document: { path: join(folder, 'practice-invoice.pdf') },
    view_page: { url: `${platformAddress}/practice/website/shop/index.html`, width: 1280, look: true },

    run_command: {
      command: 'echo Hello from the agent',
      cwd: homedir(),
      timeout_seconds: 30,
      background: false,
    },
    command_output: { job_id: '', wait_seconds: 5 },
    command_stop: { job_id: '' },

    video_probe: { paths: [filmPath('footage.mp4'), filmPath('turned.mp4')] },
    video_render: {
      title: 'Fresh bread',
      filename: 'fresh-bread',
      seconds: 7,
      exports: ['16:9'],
      ...servedPlan(breadPlan('/api/uploads/films/footage.mp4')),
    },
    agents_list: {},
    agent_run: { agent: 'claude', task: 'Summarize the files in this folder.', access: 'read' },
    agent_output: { job_id: '' },
    agent_stop: { job_id: '' },
    agent_signin: { agent: 'codex' },
    mcp_call: { server: 'everything', tool: 'echo', arguments: { message: 'Hello' } },
    control_session: { session_id: 'practice', goal: 'Look up the opening hours of the mill' },
    control_step: { session_id: 'practice', op: 'screenshot' },
    control_end: { session_id: 'practice' },
  };
}
