// The agent's other conversations with the owner, and a notice when one of them is active.
import { isOwnChat } from '../../../shared/own-chat.ts';
import { fill, h } from '../../shared/h.ts';
import { noteFocus } from '../../shared/replace-rows.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { opsRuns } from '../card-parts/status-line.ts';
import { fieldsOf, listIn, type Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { Live } from '../page/routes.ts';
import { clip, str } from '../page/text.ts';
import { relTime } from '../words/relative-time.ts';
import { t } from '../words/words.ts';
import { convOpen } from '../writing/conversation.ts';
import { RS } from './panel-state.ts';

const RESTS = 20_000;

const LIST = { open: false, agentId: '', rows: [] as Fields[], at: 0 };
const draw = whenDifferent();

export const listButton = h('button.ghost.tiny-btn', { type: 'button', hidden: true });
export const listEl = h('.cv-list', { hidden: true });
export const alsoEl = h('button.ghost.cv-also', { type: 'button', hidden: true });

export function buildList() {
  listButton.textContent = t('cv_list');
  listButton.onclick = () => toggleList();
}

export const isListOpen = () => LIST.open;

export function toggleList(open = !LIST.open) {
  LIST.open = open;
  paintList();
  if (open) void loadList(true);
}

/** The open conversation as the platform lists it. */
export const listedHere = () => LIST.rows.find(({ id }) => id === RS.convId);

export async function loadList(force = false) {
  const { agentId } = RS;
  if (LIST.agentId !== agentId) Object.assign(LIST, { agentId, rows: [], at: 0, open: false });
  if (!agentId || convLocal() || (!force && Date.now() - LIST.at < RESTS)) return paintList();
  LIST.at = Date.now();
  const answer = await Live.conversations(agentId).catch(() => undefined);
  if (answer && LIST.agentId === agentId) {
    LIST.rows = listIn(answer, 'conversations').filter((row) => str(row.id) && isOwnChat(row));
  }
  paintList();
}

const titleOf = ({ title, metadata }: Fields) =>
  clip(str(title) || str(fieldsOf(fieldsOf(metadata).objective_anchor).head) || t('cv_untitled'), 90);

const isLive = (convId: string) =>
  opsRuns(RS.agentId).some((run) => run.conversation_id === convId) ||
  [...S.missions.values()].some(
    (one) => !one.finished && one.agentId === RS.agentId && one.convId === convId,
  );

function paintList() {
  const rows = LIST.rows.map((row) => ({ row, id: str(row.id), live: isLive(str(row.id)) }));
  const others = rows.filter(({ id }) => id !== RS.convId);
  const minute = Math.floor(Date.now() / 60_000);
  draw(
    [
      RS.agentId,
      RS.convId,
      LIST.open,
      minute,
      rows.map(({ id, live, row }) => [id, live, row.title, row.updated_at]),
    ],
    () => {
      listButton.hidden = !others.length;
      listButton.ariaExpanded = String(LIST.open);
      const also = others.find(({ live }) => live);
      alsoEl.hidden = !also;
      if (also) {
        alsoEl.textContent = t('cv_alsoLive', { title: titleOf(also.row) });
        alsoEl.onclick = () => convOpen(RS.agentId, also.id, { steps: true });
      }
      listEl.hidden = !LIST.open || !rows.length;
      const focusAgain = noteFocus(listEl, 'button', 'key');
      fill(
        listEl,
        rows.map(({ row, id, live }) => {
          const at = serverMs((row.updated_at || row.last_user_message_at || row.created_at) as string);
          const open = () => {
            toggleList(false);
            convOpen(RS.agentId, id, { focus: true });
          };
          return h(
            'button.ghost',
            { type: 'button', dataset: { key: id }, 'aria-current': String(id === RS.convId), onclick: open },
            live && h('span.dot'),
            h('span', { dir: 'auto' }, titleOf(row)),
            h('small', relTime(at)),
          );
        }),
      );
      focusAgain();
    },
  );
}
