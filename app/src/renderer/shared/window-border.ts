/** The height that a small window's border adds to its page. Taken from the widths, as the height may be changing. */
export const windowBorder = () => Math.max(0, outerWidth - innerWidth);
