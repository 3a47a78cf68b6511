// A web screen with all parts of the host and the kit that journeys check.
import { useState } from 'react';
import { Link, useLocation } from 'react-router';
import { webScreen } from '../../app/src/renderer/web-screens/host/index.ts';
import {
  deferredFeature,
  Dialog,
  HeaderActions,
  ParsedInput,
  Places,
  Table,
  TextInput,
  useWorkingCopy,
} from '../../app/src/renderer/web-screens/kit/index.ts';
import {
  platformFetch,
  useI18n,
  useLivePoll,
  useScreen,
  useWebScreenTheme,
} from '../../app/src/renderer/web-screens/runtime/index.ts';

let tries = 0;

const FailsOnce = deferredFeature(async () => {
  if (!tries++) throw new TypeError('Failed to fetch dynamically imported module');
  return { default: () => <p className="late">{drawn()}</p> };
});

/** Fails until the test sets `data-can-draw`. */
function drawn() {
  if (!document.documentElement.dataset.canDraw) throw new Error('It can’t be drawn yet');
  return 'Here after all';
}

const readCount = async (path: string, { signal }: { signal: AbortSignal }) =>
  (await (await platformFetch(path as '/api/', { signal })).json()) as { count: number };

function Page() {
  const { say, setLang, dir } = useI18n();
  const { theme, toggle } = useWebScreenTheme();
  const { pathname, search } = useLocation();
  const { data } = useLivePoll('/api/practice/count', readCount);
  const [isOpen, setOpen] = useState(false);
  const [list, setList] = useState<string[]>(['a', 'b']);
  const links = [
    '/voice-agents?numbers=1',
    '/api-keys/new',
    '/nobody/knows',
    'https://example.org/',
    '/test/a/b',
  ];
  return (
    <Places label="Places" current="home" tabs={[{ id: 'home', label: 'Home', to: '/test' }]}>
      <HeaderActions>
        <button onClick={() => setOpen(true)}>Open</button>
      </HeaderActions>
      <p className="place">{pathname + search}</p>
      <p className="count">{data?.count}</p>
      <p className="says">{`${say('Close')} ${dir} ${theme}`}</p>
      <Table
        label="Rows"
        columns={[{ id: 'name', label: 'Name', cell: ({ id }) => id }]}
        rows={[{ id: 'Close' }]}
      />
      {links.map((to) => (
        <a key={to} href={to}>
          {to}
        </a>
      ))}
      <Link to="/test/inside?q=1">Inside</Link>
      <Link to="/test/a/b/c">Not mine</Link>
      <button onClick={() => setLang('he')}>Hebrew</button>
      <button onClick={toggle}>Theme</button>
      <ParsedInput
        aria-label="List"
        value={list}
        parse={(text) => text.split(',').flatMap((part) => part.trim() || [])}
        format={(all) => all.join(', ')}
        onChange={setList}
      />
      <FailsOnce />
      {isOpen && <Sheet close={() => setOpen(false)} />}
    </Places>
  );
}

function Sheet({ close }: { close(): void }) {
  const copy = useWorkingCopy(useScreen().copyOf('note'), () => ({ note: '' }));
  return (
    <Dialog title="Sheet" side copy={copy} onClose={close} onSubmit={close}>
      <TextInput
        data-autofocus
        aria-label="Note"
        value={copy.value.note}
        onChange={(note) => copy.set({ note })}
      />
      <a href="/api-keys">Keys</a>
    </Dialog>
  );
}

export const { mount, words } = webScreen({ page: Page });
