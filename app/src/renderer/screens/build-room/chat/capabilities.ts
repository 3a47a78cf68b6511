// What the builder (the build room's agent) can be asked to do. An account is offered the capabilities that the
// platform allows it.
import { h } from '../../host/index.ts';
import { icon } from '../../kits/making/index.ts';
import { t, type RoomWord } from '../words.ts';

export const groups = ['', 'build', 'market', 'operate'] as const;
export type Group = (typeof groups)[number];

interface Capability {
  id: string;
  icon: string;
  group: Group;
  label: RoomWord;
  line: RoomWord;
  /** The text that the capability's button puts into the message box. */
  request: RoomWord;
}

const row = <Name extends string>(id: string, name: Name, drawing: string, group: Group) => ({
  id,
  icon: drawing,
  group,
  label: `cr_wr_cap_${name}` as const,
  line: `cr_wr_cap_${name}_sub` as const,
  request: `cr_wr_cap_${name}_ask` as const,
});

const catalogue: Capability[] = [
  row('app', 'app', 'grid', 'build'),
  row('landing', 'landing', 'globe', 'build'),
  row('agent', 'agent', 'message', 'build'),
  row('whatsapp-marketing', 'wa', 'message', 'market'),
  row('email-marketing', 'email', 'mail', 'market'),
  row('contracts', 'contract', 'file', 'operate'),
  row('campaign-images', 'image', 'image', 'market'),
  row('video', 'video', 'camera', 'market'),
  row('slideshow', 'slides', 'layers', 'market'),
  row('zoom', 'zoom', 'camera', 'operate'),
  row('audio-analysis', 'audio', 'mic', 'operate'),
  row('avatar', 'avatar', 'person', 'market'),
];

export const offeredTo = (ids: string[]) => catalogue.filter(({ id }) => ids.includes(id));

export const capabilityGrid = (list: Capability[], ask: (request: string) => void) =>
  h(
    '.wr-capabilities',
    list.map(({ icon: drawing, label, line, request }) =>
      h(
        'button.wr-capability',
        { type: 'button', onclick: () => ask(t(request)) },
        icon(drawing, 18),
        h('span', h('b', t(label)), h('span.ns-faint', t(line))),
      ),
    ),
  );
