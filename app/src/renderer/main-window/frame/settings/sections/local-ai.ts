// Other AI programs and MCP servers on this computer: a switch for all of them, and the list of those found.
import type { LocalAgent, McpServer } from '../../../../../shared/records/local-ai.ts';
import { keepFields } from '../../../../controls/kept-fields.ts';
import { oneWrite } from '../../../../controls/one-write.ts';
import { settingRow } from '../../../../controls/setting-row.ts';
import { button, el } from '../../../../shared/element.ts';
import { onEnter } from '../../../../shared/keys.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { replaceRows } from '../../../../shared/replace-rows.ts';
import { nameField } from '../../../../shared/localized-nodes.ts';
import { isolate, inOwnDirection } from '../../../../words/isolate.ts';
import { t, tf, type WordKey } from '../../../../words/lookup.ts';
import { isSettingsOpen } from '../leave.ts';
import { reading } from '../read-state.ts';
import { focusWithin, row, type Row } from '../row.ts';

export function localAiRows(): Row[] {
  const overview = reading(() => qv2.localAiOverview());
  const switchRow = row({
    label: 'set_local_ai',
    about: 'set_local_ai_desc',
    local: true,
    reads: overview,
    toggle: {
      id: 'settings-local-ai',
      isOn: ({ enabled }) => enabled,
      write: async (isOn) => overview.merge({ enabled: await qv2.localAiSetEnabled(isOn) }),
    },
  });

  const list = el('div');
  list.id = 'settings-local-ai-list';
  list.hidden = true;
  const adding = addingRow(overview.readAgain); // built once, so that its typed text stays
  overview.onChange(() => {
    const known = overview.value();
    list.hidden = !known?.enabled;
    if (!known?.enabled) return list.replaceChildren();
    const programs = known.agents.length ? known.agents.map(programRow) : [noProgramsRow()];
    replaceRows(list, [...programs, serversRow(known.servers), adding], 'entry');
  });
  // reads the programs again, as the owner may have just signed in to one of them
  window.addEventListener('focus', () => {
    const waits = overview.value()?.agents.some(({ signed_in }) => signed_in === false);
    if (waits && isSettingsOpen()) void overview.readAgain();
  });

  function programRow({ id, name, maker, signed_in, custom, command = '' }: LocalAgent) {
    const status = signed_in ? 'set_local_ai_signed_in' : 'set_local_ai_signed_out';
    const about = () => (custom ? isolate(command) : t(status));
    const {
      row: element,
      description,
      slot,
    } = settingRow(() => inOwnDirection(maker ? `${name} · ${maker}` : name), about);
    element.dataset.entry = `program ${id}`;
    description.hidden = !custom && signed_in === null;
    if (custom) slot.append(action('remove', remove));
    else if (signed_in === false)
      slot.append(action('set_local_ai_sign_in', () => qv2.localAiSignIn(id), 'signin_card_failed'));
    return element;

    async function remove() {
      await qv2.localAiRemove(id);
      const hadFocus = element.contains(document.activeElement);
      await overview.readAgain();
      if (hadFocus) focusWithin(adding);
    }
  }

  return [switchRow, { element: list, keys: ['set_local_ai', 'mcp_servers', 'set_local_ai_add'] }];
}

function action(label: WordKey, run: () => unknown, fallback?: WordKey) {
  const control = button(
    '',
    () => t(label),
    () => oneWrite(control, run, { fallback, marks: false }),
  );
  return control;
}

function plainRow(label: WordKey, about: () => string) {
  const parts = settingRow(() => t(label), about);
  parts.row.dataset.entry = label;
  return parts;
}

const noProgramsRow = () => plainRow('set_local_ai_programs', () => t('set_local_ai_none')).row;

function serversRow(servers: McpServer[]) {
  const named = ({ name, source }: McpServer) =>
    `${isolate(name)} (${tf('set_local_ai_from', { source: isolate(source) })})`;
  return plainRow('mcp_servers', () => servers.map(named).join(' · ') || t('set_local_ai_servers_none')).row;
}

function addingRow(readAgain: () => Promise<void>) {
  const { row: element, slot } = plainRow('set_local_ai_add', () => t('set_local_ai_add_desc'));
  const name = field('name', 60);
  const command = field('set_local_ai_add_command', 1000);
  const add = action('set_local_ai_add', addProgram, 'set_local_ai_add_failed');
  const fields = el('div', 'local-ai-fields');
  fields.append(name, command, add);
  const kept = keepFields(fields, {
    id: 'local-ai|program', // the typed text belongs to this computer, not to a business
    ...{ isRecord: false, name: 'set_local_ai_add', fields: { name, command } },
  });
  slot.append(fields);
  element.classList.add('wide');
  return element;

  function field(label: WordKey, maxLength: number) {
    const input = Object.assign(el('input'), {
      maxLength,
      autocomplete: 'off',
      spellcheck: false,
      dir: 'auto',
    });
    input.onkeydown = onEnter(() => add.click());
    return nameField(input, () => t(label));
  }

  async function addProgram() {
    const blank = [name, command].find(({ value }) => !value.trim());
    if (blank) return blank.focus();
    await qv2.localAiAdd({ name: name.value, command: command.value });
    name.value = command.value = '';
    kept.end();
    await readAgain();
  }
}
