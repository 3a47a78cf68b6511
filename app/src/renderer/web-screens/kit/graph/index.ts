// A canvas on which steps are drawn, moved and connected. The canvas is loaded with the first editor that needs it, and
// only this folder knows the library that draws it.
export { GraphCanvas, type GraphSelection } from './canvas.tsx';
export { GraphCard } from './card.tsx';
export type { GraphEdge, GraphNode, GraphPoint } from './elements.ts';
export { useGraphView, type GraphView } from './view.ts';
export { ZoomBar } from './zoom-bar.tsx';
