import { Table, useDialogSubject, UserText } from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { formatNumber } from '../format.ts';
import { TimeClockLoaded } from '../parts.tsx';
import type { Site } from '../records.ts';
import { timeClock } from '../routes.ts';
import { t } from '../words.ts';
import { PlaceEditor } from './place-editor.tsx';

export function PlacesGroup() {
  const { lang } = useI18n();
  const sites = useRead('sites', timeClock.sites);
  const [open, setOpen] = useDialogSubject<{ site?: Site }>();
  const address = (site: Site) => (
    <span className="muted">
      {site.address ? <UserText text={site.address} /> : site.lat === null && t('noLocation')}
    </span>
  );
  const name = (site: Site) => <UserText text={site.name} />;
  return (
    <>
      <TimeClockLoaded read={sites} rows={2}>
        {(places) =>
          places.length ? (
            <Table
              label={t('places')}
              rows={places}
              onOpen={(site) => setOpen({ site })}
              columns={[
                { id: 'name', label: t('name'), cell: name },
                { id: 'address', label: t('address'), cell: address },
                {
                  id: 'radius',
                  label: t('radius'),
                  num: true,
                  cell: ({ radius_m }) =>
                    formatNumber(radius_m, lang, { style: 'unit', unit: 'meter', unitDisplay: 'short' }),
                },
              ]}
              narrowRow={{ title: name, sub: address }}
            />
          ) : (
            <p className="panel-none">{t('emptyPlaces')}</p>
          )
        }
      </TimeClockLoaded>
      <button type="button" className="tc-add" onClick={() => setOpen({})}>
        {t('addPlace')}
      </button>
      {open && (
        <PlaceEditor
          site={sites.data?.find(({ id }) => id === open.site?.id) ?? open.site}
          onClose={() => setOpen(undefined)}
          onDone={() => {
            setOpen(undefined);
            void sites.reload({ quiet: true });
          }}
        />
      )}
    </>
  );
}
