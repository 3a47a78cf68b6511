// The lists for "@" and "/". The window's own rows show at once; the platform's rows are added when typing has paused.
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { lookupLanguage, t } from '../../../../words/lookup.ts';
import { searchable } from '../../../../words/searchable.ts';
import { place } from '../../../ground/place/index.ts';
import { state } from '../../../ground/window-state.ts';
import { pickFiles } from '../attachments/receive-files.ts';
import { box, editBox, onBoxEdited } from '../box.ts';
import { tokenAtCaret } from './caret-token.ts';
import { commandRows } from './command-table.ts';
import { closeList, openList, openListKind, type PopItem } from './popup-list.ts';

const mostTeammates = 5;

const lists = {
  mention: { known: teammatesAndFiles, asked: documentsAndContacts, pauseMs: 220 },
  command: { known: commandRows, asked: abilitiesAndServices, pauseMs: 120 },
};

let asking: ReturnType<typeof setTimeout> | undefined;

export function startMentionsAndCommands() {
  onBoxEdited(onTyping);
}

function onTyping() {
  clearTimeout(asking);
  const token = tokenAtCaret(box().value, box().selectionStart);
  if (!token) {
    if (openListKind() in lists) closeList();
    return;
  }
  const { known, asked, pauseMs } = lists[token.kind];
  const wanted = token.query.toLowerCase();
  const rows = known(wanted);
  const refill = openList(token.kind, rows, { replaces: token });
  asking = setTimeout(async () => {
    const more = await asked(wanted).catch(() => []); // without the platform's rows, the list still works
    if (more.length) refill([...rows, ...more]);
  }, pauseMs);
}

const named = (name: string) => ({ label: name, insert: `@${name} ` });

function teammatesAndFiles(wanted: string): PopItem[] {
  const { manager, agents } = state.roster;
  const team = [
    ...(manager ? [{ id: manager.agent_id, name: manager.name }] : []),
    ...agents.map(({ agent }) => agent),
  ];
  return [
    ...team
      .filter(({ id, name }) => name && id !== place.agentId && searchable(name).includes(searchable(wanted)))
      .slice(0, mostTeammates)
      .map(({ name }): PopItem => ({ group: 'composer_group_agents', icon: 'team', ...named(name) })),
    { group: 'composer_group_files', icon: 'file', label: () => t('composer_mention_file'), run: pickFiles },
  ];
}

async function documentsAndContacts(wanted: string): Promise<PopItem[]> {
  const { docs, contacts } = await qv2OfOpenBusiness().composerMentions(wanted, place.agentId);
  return [
    ...docs.map(({ title, notebook }): PopItem => {
      return { group: 'brain_title', icon: 'layers', detail: notebook, ...named(title) };
    }),
    ...contacts.map(({ name, detail }): PopItem => {
      return { group: 'composer_group_contacts', icon: 'person', detail, ...named(name) };
    }),
  ];
}

async function abilitiesAndServices(wanted: string): Promise<PopItem[]> {
  const { abilities, services } = await qv2OfOpenBusiness().composerSkills(place.agentId, lookupLanguage());
  const matches = (...texts: string[]) => texts.some((text) => searchable(text).includes(searchable(wanted)));
  return [
    ...abilities
      .filter(({ label, prompt }) => matches(label, prompt))
      .map(({ label, prompt }): PopItem => {
        return {
          group: 'composer_group_abilities',
          icon: 'bolt',
          label,
          run: () => editBox({ text: prompt }),
        };
      }),
    ...services
      .filter(({ label, provider }) => matches(label, provider))
      .map(({ label, provider }): PopItem => {
        const detail = provider === label ? '' : provider;
        return { group: 'composer_group_services', icon: 'link', detail, ...named(label) };
      }),
  ];
}
