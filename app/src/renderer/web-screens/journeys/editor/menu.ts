import type { MenuItem } from '../../../controls/floating-menu.ts';
import type { Copy } from '../copy.ts';

export type MenuAction =
  `add:${string}` | `insert:${string}` | 'duplicate' | 'delete-node' | 'default-edge' | 'delete-edge';

/** What can be done where the owner has clicked. */
export function journeyMenu(
  where: 'node' | 'edge' | 'canvas',
  {
    nodeTypes,
    social,
    tx,
    onAction,
  }: {
    nodeTypes: readonly string[];
    /** The journey is one on Instagram or Facebook. */
    social: boolean;
    tx: Copy;
    onAction(action: MenuAction): void;
  },
): MenuItem[] {
  const entry = (label: string, action: MenuAction, danger = false) => ({
    ...{ label, danger },
    run: () => onAction(action),
  });
  if (where === 'edge') {
    const message = social ? 'social_message' : 'whatsapp_message';
    return [
      ...['wait_reply', message, 'condition', 'delay', 'tag'].map((type) =>
        entry(tx('workflow.insertNode', { node: tx(`workflow.node.${type}`) }), `insert:${type}`),
      ),
      'divider',
      entry(tx('workflow.edge.makeDefault'), 'default-edge'),
      entry(tx('workflow.deleteEdge'), 'delete-edge', true),
    ];
  }
  return [
    { heading: tx('workflow.openCommands') },
    ...nodeTypes.map((type) => entry(tx(`workflow.add.${type}`), `add:${type}`)),
    ...(where === 'node'
      ? [
          'divider' as const,
          entry(tx('workflow.duplicateNode'), 'duplicate'),
          entry(tx('workflow.deleteNode'), 'delete-node', true),
        ]
      : []),
  ];
}
