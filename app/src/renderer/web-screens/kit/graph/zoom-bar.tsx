import { useViewport } from '@xyflow/react';
import type { ReactNode } from 'react';
import { useI18n } from '../../runtime/index.ts';
import { Icon } from '../icon.tsx';
import { useGraphView } from './view.ts';

/** Zoom buttons at the foot of a canvas, to be drawn inside it. `children` stand before the buttons. */
export function ZoomBar({ children }: { children?: ReactNode }) {
  const { say, lang, dir } = useI18n();
  const { zoom } = useViewport();
  const { zoomIn, zoomOut, zoomTo, fit } = useGraphView();
  const level = zoom.toLocaleString(lang, { style: 'percent', maximumFractionDigits: 0 });
  return (
    <div
      dir={dir}
      className="graph-zoom nopan nodrag nowheel"
      onPointerDown={(event) => event.stopPropagation()}
    >
      {children}
      <span className="graph-zoom-buttons" data-each-click="">
        <button
          type="button"
          className="ghost"
          aria-label={say('Zoom out')}
          data-tip={say('Zoom out')}
          onClick={zoomOut}
        >
          <Icon name="minus" />
        </button>
        <button type="button" className="ghost" data-tip={say('Actual size')} onClick={() => zoomTo(1)}>
          {level}
        </button>
        <button
          type="button"
          className="ghost"
          aria-label={say('Zoom in')}
          data-tip={say('Zoom in')}
          onClick={zoomIn}
        >
          <Icon name="plus" />
        </button>
        <button
          type="button"
          className="ghost"
          aria-label={say('Show everything')}
          data-tip={say('Show everything')}
          onClick={() => fit()}
        >
          <Icon name="fit" />
        </button>
      </span>
    </div>
  );
}
