/** The height that a small window adds to its page. Measured by the width, which doesn't change meanwhile. */
export const windowBorder = () => Math.max(0, outerWidth - innerWidth);
