import { useEffect, useRef, useState } from 'react';
import { partOf, secretPanel, guardNewSecret } from '../../screens/host/index.ts';
import { useScreen } from '../runtime/index.ts';

type Panel = ReturnType<typeof secretPanel>;

/** `secretPanel` as a hook. Draw `secrets` where the panel belongs. It also shows secrets made on an earlier visit. */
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
    /** Runs a call that may return a new secret. Until it has ended, closing the window asks first. */
    makeSecret: <Answer,>(make: () => Promise<Answer>) => guardNewSecret(ctx, make),
    showSecret: (...secret: Parameters<Panel['show']>) => latest.current?.show(...secret),
  };
}
