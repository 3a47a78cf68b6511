// Signers may ask for a correction without declining. The business answers them here.
import { route } from '../../../../shared/platform-path.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { button, field, fill, h, livePart, textarea } from '../../kits/making/index.ts';
import { keptSection, muted } from '../parts.ts';
import type { Contract } from '../records.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';

type Request = Awaited<ReturnType<Shell['api']['requests']>>[number];

export function changeRequests(shell: Shell, shown: () => Contract) {
  const { api } = shell;
  const node = keptSection(shell.state, `${shown().id} requests`, t('Signer requests'), async (body) => {
    let requests: Request[] = [];
    const list = h('.ns-stack');
    const rows = liveRows<Request>(list, ({ id }) => {
      const box = textarea({ rows: 3, maxLength: 2000 });
      const part = livePart(
        'ns-card ns-stack',
        () => [requests.find((one) => one.id === id), shell.canSend()],
        () => {
          const { message = '', status, response } = requests.find((one) => one.id === id) ?? {};
          const isOpen = status === 'open';
          return [
            h('p', { dir: 'auto' }, message),
            h('.ns-faint', t(isOpen ? "Awaiting the business's reply" : 'Replied')),
            response && h('blockquote', { dir: 'auto' }, response),
            isOpen &&
              shell.canSend() && [
                field(t('Reply to the signer'), box),
                h(
                  'div',
                  button(t('Save reply'), () => box.value.trim() && kept.save(() => reply(id, box.value)), {
                    kind: 'primary',
                    small: true,
                  }),
                ),
              ],
          ];
        },
      );
      const kept = keepFields(part.node, {
        ...shell.ctx.host.copyOf(
          'contract',
          `${shown().id}/reply to ${id}`,
          route`/api/contracts/envelopes/${shown().id}`,
        ),
        ...{ isRecord: false, fields: { reply: box } },
      });
      return { row: part.node, update: part.update };
    });

    async function load() {
      requests = await api.requests(shown().id);
      rows.show(requests);
    }
    const reply = (id: string, text: string) =>
      shell.attempt(async () => {
        await api.reply(shown().id, id, text);
        await load();
      });
    await load();
    fill(
      body,
      muted(
        t(
          'Ask a question or request a correction without declining. The request does not change the agreement. Sign only when the details are correct.',
        ),
      ),
      h(
        'div',
        button(t('Refresh'), () => shell.attempt(load), { kind: 'plain', icon: 'refresh', small: true }),
      ),
      list,
    );
  });
  return { node };
}
