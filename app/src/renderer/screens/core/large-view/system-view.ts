// The large view of a business system (its page, posts and phone agent): its map, and the choice of another system.
import { h } from '../../host/index.ts';
import { systemMap, type MapParts } from '../system-map/map.ts';
import { partState } from '../system-map/system.ts';
import { t } from '../words.ts';
import { fillWhenDifferent } from './fill-when-different.ts';
import { backButton, type Filling, type Frame } from './frame.ts';
import type { LargeView } from './open-view.ts';

export function systemView(parts: MapParts, own: LargeView & { of: 'system' }, frame: Frame): Filling {
  const { systems } = parts;
  const map = systemMap(parts, own.id, {
    open: (product, from) => frame.open({ of: 'product', product, back: own }, from),
  });
  frame.view.replaceChildren(map.node);

  function paint() {
    const list = systems.list();
    const system = systems.of(own.id);
    const name = system?.name || list.find(({ id }) => id === own.id)?.name || t('system');
    const isBuilding = system?.parts.some((part) => partState(part) === 'working');
    fillWhenDifferent(frame.head, [name, isBuilding, list, frame.backWord()], () => {
      const choice = h(
        'select',
        { ariaLabel: t('system') },
        list.map((row) => h('option', { value: row.id }, row.name || t('system'))),
      );
      choice.value = own.id;
      choice.onchange = () => frame.open({ of: 'system', id: choice.value });
      return [
        backButton(frame),
        h(
          'div.core-who',
          h('strong', { dir: 'auto' }, name),
          h('small', { role: 'status' }, t(isBuilding ? 'sysBuilding' : 'sysJoined')),
        ),
        list.length > 1 ? choice : null,
      ];
    });
    map.paint();
  }

  return { paint, end: map.end };
}
