import { useEffect, useRef, useState } from 'react';
import { partOf, secretPanel, whileMade } from '../../screens/host/index.ts';
import { useScreen } from '../runtime/index.ts';

type Panel = ReturnType<typeof secretPanel>;

/**
 * `secretPanel` of the other screens. `secrets` stands where they are shown; `showSecret` may come later than that, and is
 * then for the next visit.
 */
export function useSecretPanel(key: string, title: string) {
  const ctx = useScreen();
  const [box, setBox] = useState<HTMLDivElement | null>(null);
  const latest = useRef<Panel>(undefined);
  const [panel, setPanel] = useState<Panel>();
  useEffect(() => {
    const part = partOf(ctx);
    setPanel((latest.current = secretPanel(part.ctx, { key, title })));
    return part.leave;
  }, [ctx, key, title]);
  useEffect(() => {
    if (panel) box?.replaceChildren(panel.node);
  }, [box, panel]);
  return {
    secrets: <div ref={setBox} />,
    /** Makes one, or changes what may bring one. */
    makeSecret: <Answer,>(make: () => Promise<Answer>) => whileMade(ctx, make),
    showSecret: (...secret: Parameters<Panel['show']>) => latest.current?.show(...secret),
  };
}
