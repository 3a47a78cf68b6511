/** Agents' tasks and their mailbox. */
import { api, PlatformError } from '../platform/client.ts';
import { cut } from '../shared/cut.ts';
import { route } from '../shared/platform-path.ts';
import { MAIL_FOLDERS, type Reactivation, type TaskRepair } from '../shared/records/panel.ts';
import { GET, passThrough, PATCH, POST, PUT, SET, type Rows } from './pass-through.ts';
import { answer } from './registry.ts';

export function registerTaskAndMailChannels() {
  passThrough(rows);
  answer('tasks:reactivate', reactivateTask);
}

const rows: Rows = {
  'tasks:action'(agent, task, action) {
    switch (action) {
      case 'pause':
      case 'resume':
        return PUT(route`/api/agents/${agent}/tasks/${task}`, {
          status: action === 'pause' ? 'paused' : 'active',
        });
      case 'run-now':
        return POST(route`/api/agents/${agent}/tasks/${task}/run-now`, {});
      case 'stop':
        return SET(route`/api/agents/${agent}/tasks/${task}/stop`, {});
      default:
        throw new Error(`unknown task action: ${action}`);
    }
  },

  'mailbox:list'(agent, options) {
    const folder = MAIL_FOLDERS.find((known) => known === options?.folder) ?? 'all';
    const search = cut(trimmed(options?.search), 200) || undefined;
    return GET(
      route`/api/agents/mailbox?limit=100&folder=${folder}&agent_id=${agent || undefined}&search=${search}`,
    );
  },

  'mailbox:update'(id, change) {
    const body = {
      ...(change?.is_read === true && { is_read: true }),
      ...(change?.is_archived === true && { is_archived: true }),
    };
    if (!Object.keys(body).length) throw new Error('Nothing to change');
    return PATCH(route`/api/agents/mailbox/${checkedId(id)}`, body);
  },

  'mailbox:send'(agent, mail) {
    const [to, subject] = [trimmed(mail?.to), trimmed(mail?.subject)];
    if (!agent || !to || !subject || !trimmed(mail.body)) {
      throw new Error('Recipient, subject and message are required');
    }
    return POST(route`/api/agents/${checkedId(agent)}/mailbox/send`, {
      to: cut(to, 500),
      subject: cut(subject, 500),
      body: cut(mail.body, 50_000),
    });
  },
};

async function reactivateTask(task: string, body?: TaskRepair): Promise<Reactivation> {
  const changes = body && typeof body === 'object' ? body : undefined;
  try {
    return await api<Reactivation>('SET', route`/api/agents/tasks/${task}/reactivate`, changes);
  } catch (failure) {
    if (!(failure instanceof PlatformError) || failure.status !== 409) throw failure;
    return { ok: false, conflict: true, detail: failure.message };
  }
}

function checkedId(id: string): string {
  if (!/^[\w-]{1,80}$/.test(id ?? '')) throw new Error('Invalid message');
  return id;
}

const trimmed = (value: unknown) => String(value ?? '').trim();
