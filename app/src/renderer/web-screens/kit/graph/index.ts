// A canvas on which steps are drawn, moved and connected. It is loaded with the first editor that has one, and nothing
// else knows the library under it.
export { GraphCanvas, type GraphSelection } from './canvas.tsx';
export { GraphCard } from './card.tsx';
export type { GraphEdge, GraphNode, GraphPoint } from './elements.ts';
export { useGraphView, type GraphView } from './view.ts';
export { ZoomBar } from './zoom-bar.tsx';
