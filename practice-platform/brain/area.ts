// The Business Brain: notebooks with sources that answer questions, and all the ways to add sources.
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import type { Routes } from '../server/routes.ts';
import { openBrains } from './brains.ts';
import { addSource, madeNotebook } from './records.ts';
import { driveFileRoutes } from './drive-files.ts';
import { governanceRoutes } from './governance.ts';
import { inboundWebhookRoutes } from './inbound-webhooks.ts';
import { libraryRoutes } from './library.ts';
import { meetingRoutes } from './meetings.ts';
import { questionRoutes } from './questions.ts';
import { sourceRoutes } from './sources.ts';
import { brainLookup } from './brain-lookup.ts';

export function open({ accounts, businesses, connections, plans, shared }: Ground) {
  const brains = shared(openBrains);
  const lookup = brainLookup(accounts, brains);
  const library = libraryRoutes(lookup);
  const governance = governanceRoutes(lookup, businesses);
  const meetings = meetingRoutes(lookup, plans);

  const ownBrain = () => brains.brainOf('user_brain:owner-dana');

  const controls = {
    ownBrain,
    setBin: (isOn: boolean) => void (library.bin.isOn = isOn),
    setMeetingService: (isOn: boolean) => void (meetings.service.isOn = isOn),
    administrators: governance.administrators,
    /** Adds notebooks at the top level of the library. */
    addManyNotebooks(count: number) {
      ownBrain().notebooks.push(
        ...Array.from({ length: count }, (_, at) => madeNotebook(`Project notes ${at + 1}`)),
      );
    },
    /** Adds a notebook with this many sources, all ready. */
    addLongNotebook(count: number) {
      const notebook = madeNotebook('Long notebook');
      for (let at = 1; at <= count; at++) {
        const text = Buffer.from(`Order ${at}: ${at * 3} loaves for the harbor market.`);
        const source = addSource(notebook, `Order ${at}.txt`, 'text/plain', text);
        source.begunAt = source.doneAt = 0;
      }
      ownBrain().notebooks.push(notebook);
    },
  };

  const routes: Routes = {
    ...library.routes,
    ...sourceRoutes(lookup),
    ...questionRoutes(lookup),
    ...governance.routes,
    ...meetings.routes,
    ...driveFileRoutes(lookup, connections),
    ...inboundWebhookRoutes(lookup, brains),
    'POST /control/brain-bin': onPress(({ on }) => controls.setBin(on === 'yes')),
    'POST /control/brain-lists': onPress(({ what }) =>
      what === 'notebooks' ? controls.addManyNotebooks(1000) : controls.addLongNotebook(500),
    ),
    'POST /control/brain-meetings': onPress(({ on }) => controls.setMeetingService(on === 'yes')),
  };

  const section = () => html`
    <h2>Business Brain</h2>
    <form method="post" action="/control/brain-bin">
      The recycle bin is ${library.bin.isOn ? 'on' : 'off'}.
      <button name="on" value="${library.bin.isOn ? 'no' : 'yes'}">Switch</button>
    </form>
    <form method="post" action="/control/brain-lists">
      <button name="what" value="notebooks">Add 1,000 notebooks</button>
      <button name="what" value="sources">Add a notebook with 500 sources</button>
    </form>
    <form method="post" action="/control/brain-meetings">
      Meeting bots are ${meetings.service.isOn ? 'available' : 'unavailable'}.
      <button name="on" value="${meetings.service.isOn ? 'no' : 'yes'}">Switch</button>
    </form>
  `;

  return { routes, controls, section } satisfies Area;
}
