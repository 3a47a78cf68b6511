import { useRef } from 'react';
import { isolate } from '../../../words/isolate.ts';
import {
  formatDateOrDash,
  IconButton,
  Loaded,
  Ltr,
  Outcome,
  Table,
  TextInput,
  useConfirmDialog,
  useOneAction,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { campaignsApi } from './campaigns-api.ts';
import { workspaceErrorText } from './errors.ts';
import type { DoNotCallEntry } from './records.ts';

export function DoNotCallPanel() {
  const speech = useI18n();
  const { say, lang } = speech;
  const confirm = useConfirmDialog();
  const list = useRead('do not call', campaignsApi.doNotCall);
  const copy = useWorkingCopy(useScreen().copyOf('forbidden number'), () => ({ phone: '' }));
  const { phone } = copy.value;
  // this panel takes the focus if the pressed button was removed together with its phone number
  const box = useRef<HTMLElement>(null);
  const { busy, error, run } = useOneAction((failure) => workspaceErrorText(failure, speech), box);

  const change = (work: () => Promise<unknown>) =>
    run(
      async () => void (await work()),
      undefined,
      () => list.reload({ quiet: true }),
    );
  const add = () =>
    change(async () => {
      await copy.send(() => campaignsApi.forbid(phone.trim()));
      copy.saved({ phone }, { phone: '' }); // the owner may be typing the next phone number by now
    });

  async function remove({ phone: number }: DoNotCallEntry) {
    const isSure = await confirm({
      title: say('Allow calls to {0} again?', [isolate(number)]),
      confirmLabel: say('Allow calls'),
    });
    if (isSure) await change(() => campaignsApi.allow(number));
  }

  return (
    <section ref={box} className="vc-panel">
      <h2>{say('Do-not-call list')}</h2>
      <p className="muted">
        {say(
          'Numbers here are never called by any campaign. Anyone who asks on a call not to be called is added automatically.',
        )}
      </p>
      <form
        className="vc-row"
        onSubmit={(event) => {
          event.preventDefault();
          if (phone.trim()) void add();
        }}
      >
        <TextInput
          type="tel"
          dir="ltr"
          className="web-ltr vc-phone"
          required
          placeholder="+972…"
          aria-label={say('Phone number')}
          value={phone}
          onChange={(text) => copy.set({ phone: text })}
        />
        <button type="submit" disabled={busy}>
          {say('Add')}
        </button>
      </form>
      <Outcome error={error} />
      <Loaded read={list} errorText={(failure) => workspaceErrorText(failure, speech)}>
        {(entries) => (
          <Table
            label={say('Do-not-call list')}
            rows={entries}
            rowKey={(entry) => entry.phone}
            empty={say('The list is empty.')}
            columns={[
              { id: 'phone', label: say('Phone'), cell: (entry) => <Ltr text={entry.phone} /> },
              {
                id: 'source',
                label: say('Source'),
                cell: ({ source }) => (source === 'owner' ? say('Added by hand') : say('Asked on a call')),
              },
              { id: 'added', label: say('Added'), cell: (entry) => formatDateOrDash(entry.created_at, lang) },
              {
                id: 'remove',
                label: say('Remove from the list'),
                isButtons: true,
                cell: (entry) => (
                  <IconButton
                    small
                    icon="close"
                    label={say('Remove from the list')}
                    disabled={busy}
                    onClick={() => remove(entry)}
                  />
                ),
              },
            ]}
          />
        )}
      </Loaded>
    </section>
  );
}
