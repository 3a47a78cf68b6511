import { useViewport } from '@xyflow/react';
import type { ReactNode } from 'react';
import { useI18n } from '../../runtime/index.ts';
import { useGraphView } from './view.ts';
import { IconButton } from '../icon-button.tsx';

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
        <IconButton icon="minus" label={say('Zoom out')} onClick={zoomOut} />
        <button type="button" className="ghost" data-tip={say('Actual size')} onClick={() => zoomTo(1)}>
          {level}
        </button>
        <IconButton icon="plus" label={say('Zoom in')} onClick={zoomIn} />
        <IconButton icon="fit" label={say('Show everything')} onClick={() => fit()} />
      </span>
    </div>
  );
}
