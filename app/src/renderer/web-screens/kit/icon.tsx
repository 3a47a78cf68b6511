import { iconSvg } from '../../look/icons.ts';

/** One of the window's icons. `turns` is for those that point along the text. */
export const Icon = ({ name, size = 16, turns }: { name: string; size?: number; turns?: boolean }) => (
  <span
    className={turns ? 'icon mirrored' : 'icon'}
    dangerouslySetInnerHTML={{ __html: iconSvg(name, size) }}
  />
);
