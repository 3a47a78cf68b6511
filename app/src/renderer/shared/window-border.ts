/**
 * The height that a small window adds around its page. Measured by the width, which doesn't change while the height
 * does.
 */
export const windowBorder = () => Math.max(0, outerWidth - innerWidth);
