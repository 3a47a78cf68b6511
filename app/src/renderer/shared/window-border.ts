/** The height that a small window's border adds to its page. Measured by the widths: the height may be changing. */
export const windowBorder = () => Math.max(0, outerWidth - innerWidth);
