// The filters beside the search. A change applies at once, without repainting the panel.
import { button } from '../../shared/element.ts';
import { h, repaint } from '../host/index.ts';
import { field } from '../kits/account/index.ts';
import { RANGES, type DashboardSystem, type Filters } from './dashboard.ts';
import { roleWords } from './roles.ts';
import { t } from './words.ts';

export function filterPanel(filters: Filters, onChange: () => void, onClear: () => void) {
  const body = h('.system-filters', { tabIndex: -1, 'data-passing': '' });
  const clear = button('', t('systemsDashboard.clear'), onClear);
  clear.title = t('systemsDashboard.clearFilters');
  const node = h('details', h('summary', t('systemsDashboard.filtersAria')), body);

  function choice(name: 'accessRole' | 'onlineState', label: string, choices: [string, string][]) {
    const select = h(
      'select',
      choices.map(([value, words]) => h('option', { value, selected: value === filters[name] }, words)),
    );
    select.onchange = () => {
      filters[name] = select.value;
      onChange();
    };
    return field(label, select);
  }

  function bound(name: keyof Filters, placeholder: string, ariaLabel: string) {
    const box = h('input', {
      type: 'number',
      min: '0',
      inputMode: 'numeric',
      placeholder,
      ariaLabel,
      value: filters[name],
      oninput() {
        filters[name] = box.value;
        onChange();
      },
    });
    return box;
  }

  /** Builds the panel again for new systems, because it offers the roles that the owner has in them. */
  function build(systems: DashboardSystem[]) {
    const all = t('systemsDashboard.all');
    const roles = [...new Set(systems.map(({ access_role }) => access_role))].sort();
    repaint(body, () => [
      choice('accessRole', t('systemsDashboard.access'), [
        ['all', all],
        ...roles.map((role): [string, string] => [role, roleWords(role)]),
      ]),
      choice('onlineState', t('systemsDashboard.online'), [
        ['all', all],
        ['online', t('systemsDashboard.onlineYes')],
        ['offline', t('systemsDashboard.onlineNo')],
      ]),
      RANGES.map(({ suffix, word }) => {
        const period = t(word);
        const isOnline = suffix === 'Online';
        const least = isOnline
          ? t('systemsDashboard.minOnline')
          : t('systemsDashboard.minVisitors', { period });
        const most = isOnline
          ? t('systemsDashboard.maxOnline')
          : t('systemsDashboard.maxVisitors', { period });
        return h(
          '.field',
          { role: 'group', ariaLabel: period },
          h('span', period),
          h(
            '.system-range',
            bound(`min${suffix}`, t('systemsDashboard.min'), least),
            bound(`max${suffix}`, t('systemsDashboard.max'), most),
          ),
        );
      }),
      clear,
    ]);
  }

  return { node, build, allowClear: (can: boolean) => void (clear.disabled = !can) };
}
