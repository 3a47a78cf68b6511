import { useReactFlow } from '@xyflow/react';
import { useMemo } from 'react';
import type { GraphPoint } from './elements.ts';

/** The factor of one zoom step. */
const STEP = 1.2;

export type GraphView = ReturnType<typeof useGraphView>;

/** Zooms and moves the view. For components that are drawn inside a canvas. */
export function useGraphView() {
  const flow = useReactFlow();
  return useMemo(() => {
    const duration = (ms: number) => (matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : ms);
    return {
      zoomIn: () => void flow.zoomTo(flow.getZoom() * STEP, { duration: duration(120) }),
      zoomOut: () => void flow.zoomTo(flow.getZoom() / STEP, { duration: duration(120) }),
      zoomTo: (zoom: number) => void flow.zoomTo(zoom, { duration: duration(120) }),
      /** Shows the whole graph. A `margin` of 0.1 leaves a tenth of the view free at each edge. */
      fit: (margin = 0.1) => void flow.fitView({ padding: `${margin * 100}%`, duration: duration(120) }),
      centerOn: ({ x, y }: GraphPoint, { zoom, ms = 120 }: { zoom?: number; ms?: number } = {}) =>
        void flow.setCenter(x, y, { zoom: zoom ?? flow.getZoom(), duration: duration(ms) }),
      /** Converts a position in the window to one on the canvas. */
      pointAt: (inWindow: GraphPoint): GraphPoint => flow.screenToFlowPosition(inWindow),
      /** The measured height of each card, by id. */
      heights: () =>
        new Map(
          flow.getNodes().flatMap(({ id, measured }) => (measured?.height ? [[id, measured.height]] : [])),
        ),
    };
  }, [flow]);
}
