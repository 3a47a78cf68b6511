import { route } from '../../../../shared/platform-path.ts';
import { useEffect, useState } from 'react';
import { saveOver } from '../../../controls/save-over.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { Dialog, Field, NumberInput, TextInput, useOneAction, useWorkingCopy } from '../../kit/index.ts';
import { useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { FormButtons } from '../parts.tsx';
import type { Site } from '../records.ts';
import { timeClock } from '../routes.ts';
import { t } from '../words.ts';
import { placeBody, placeToForm, type PlaceForm } from './place-form.ts';

interface EditorProps {
  /** Missing for a new place. */
  site?: Site;
  onClose(): void;
  onDone(): void;
}

export function PlaceEditor({ site, onClose, onDone }: EditorProps) {
  const { toast, copyOf } = useScreen();
  const { busy, error, setError, run, isViewGone } = useOneAction(timeClockErrorText);
  const place = copyOf('place', site?.id, route`/api/time-clock/sites#${site?.id}`);
  const at = place.at && { ...place.at, until: 'active' };
  const copy = useWorkingCopy({ ...place, at }, () => placeToForm(site));
  const { value: form, set, change, mergeRecord } = copy;
  useEffect(() => void (site && mergeRecord(placeToForm(site))), [site, mergeRecord]);
  const [isLocating, setLocating] = useState(false);
  const [isAsking, ask] = useState(false);
  const isHeld = busy || isLocating;
  const text = (key: keyof PlaceForm) => ({
    value: form[key],
    onChange: (value: string) => set({ [key]: value }),
  });

  function save() {
    const checked = placeBody(form);
    if ('wrong' in checked) return setError(t(checked.wrong));
    const names = {
      ...{ name: t('name'), address: t('address'), radius: t('radiusMeters') },
      ...{ lat: t('latitude'), lng: t('longitude') },
    };
    return run(async () => {
      if (!site) await copy.send(() => timeClock.addSite(checked.body));
      else {
        const outcome = await saveOver(copy, {
          read: async () => placeToForm((await timeClock.sites()).find(({ id }) => id === site.id) ?? site),
          write(next) {
            const merged = placeBody(next);
            return timeClock.changeSite(site.id, 'body' in merged ? merged.body : checked.body);
          },
          nameOf: (field) => names[field as keyof PlaceForm],
        });
        if (!outcome) return;
      }
      copy.end();
      toast(t('placeSaved'), 'ok');
      onDone();
    });
  }
  const remove = () =>
    run(async () => {
      await timeClock.removeSite(site!.id);
      endCopies(copy.place);
      toast(t('placeRemoved'), 'ok');
      onDone();
    });

  async function locate() {
    setLocating(true);
    setError('');
    try {
      const { coords } = await currentPosition();
      if (isViewGone()) return;
      const [lat, lng] = [coords.latitude, coords.longitude].map((value) => String(Number(value.toFixed(6))));
      // unless the owner has typed coordinates meanwhile
      change((now) =>
        now.lat === form.lat && now.lng === form.lng ? { ...now, lat: lat!, lng: lng! } : now,
      );
    } catch {
      setError(t('locationFailed'));
    } finally {
      setLocating(false);
    }
  }

  const actions = isAsking ? (
    <>
      <span className="web-start">{t('removePlaceConfirm')}</span>
      <button type="button" disabled={busy} onClick={() => ask(false)}>
        {t('cancel')}
      </button>
      <button type="button" className="danger" disabled={busy} onClick={remove}>
        {t('remove')}
      </button>
    </>
  ) : (
    <>
      {site && (
        <button type="button" className="danger web-start" disabled={isHeld} onClick={() => ask(true)}>
          {t('remove')}
        </button>
      )}
      <FormButtons busy={busy} disabled={isHeld} onCancel={() => (copy.end(), onClose())}>
        {t('save')}
      </FormButtons>
    </>
  );
  return (
    <Dialog
      title={site ? <bdi>{site.name}</bdi> : t('addPlace')}
      closeLabel={t('close')}
      onClose={onClose}
      copy={copy}
      busy={busy}
      error={error}
      onSubmit={() => !isAsking && save()}
      actions={actions}
    >
      <Field label={t('name')}>
        <TextInput {...text('name')} maxLength={120} data-autofocus />
      </Field>
      <Field label={t('address')}>
        <TextInput {...text('address')} maxLength={300} />
      </Field>
      <Field label={t('radiusMeters')}>
        <NumberInput whole {...text('radius')} />
      </Field>
      <div className="web-grid">
        <Field label={t('latitude')}>
          <NumberInput {...text('lat')} />
        </Field>
        <Field label={t('longitude')}>
          <NumberInput {...text('lng')} />
        </Field>
      </div>
      <p className="tc-locate">
        <button type="button" disabled={isHeld} onClick={locate}>
          {t(isLocating ? 'locating' : 'useLocation')}
        </button>
        {!(form.lat.trim() && form.lng.trim()) && <span className="muted">{t('noLocation')}</span>}
      </p>
    </Dialog>
  );
}

const currentPosition = () =>
  new Promise<GeolocationPosition>((resolve, reject) =>
    navigator.geolocation.getCurrentPosition(resolve, reject, {
      enableHighAccuracy: true,
      timeout: 15_000,
      maximumAge: 0,
    }),
  );
