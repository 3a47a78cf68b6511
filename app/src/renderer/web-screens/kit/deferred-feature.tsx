import { useEffect, useState, type ComponentType } from 'react';
import { useI18n, type Speech } from '../runtime/index.ts';
import { loadSpeech, speakHebrewOf, type ReadHebrew } from '../runtime/speech.ts';
import { Guard, PartFailed } from './guard.tsx';

/**
 * A panel whose code is loaded when it is first opened: `deferredFeature(() => import('./analytics.tsx'))`. From then
 * on it stays drawn, so that it keeps its state. If the panel uses parts of another screen, `hebrew` loads the Hebrew
 * texts of that screen. `loadingLabel` says what is loading.
 */
export function deferredFeature<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
  hebrew?: ReadHebrew,
  loadingLabel?: (say: Speech['say']) => string,
): ComponentType<Props & { open?: boolean }> {
  let arrived: ComponentType<Props> | undefined;
  if (hebrew) speakHebrewOf(hebrew);

  return function DeferredFeature(props) {
    const { t, say, lang } = useI18n();
    const [wasOpened, setOpened] = useState(props.open !== false);
    const [Panel, setPanel] = useState(() => arrived);
    const [hasFailed, setFailed] = useState(false);
    if (!wasOpened && props.open !== false) setOpened(true);

    useEffect(() => {
      if (!wasOpened || Panel || hasFailed) return undefined;
      let isSeen = true;
      Promise.all([load(), hebrew && loadSpeech(lang)]).then(
        ([module]) => {
          arrived = module.default;
          if (isSeen) setPanel(() => module.default);
        },
        (failure: unknown) => {
          console.error('A panel was not loaded', failure);
          if (isSeen) setFailed(true);
        },
      );
      return () => void (isSeen = false);
    }, [wasOpened, Panel, hasFailed, lang]);

    if (!wasOpened) return null;
    if (hasFailed) return <PartFailed onRetry={() => setFailed(false)} />;
    if (!Panel)
      return (
        <p className="load-note" role="status" aria-busy="true">
          {loadingLabel?.(say) ?? t('common.loading')}
        </p>
      );
    return (
      <Guard>
        <Panel {...props} />
      </Guard>
    );
  };
}
