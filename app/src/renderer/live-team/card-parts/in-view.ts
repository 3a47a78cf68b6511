// Marks the cards that are in view with `data-seen`. Endless animations slow the page down, so only marked cards are
// animated.

let observer: IntersectionObserver | undefined;

export function watchInView(card: Element) {
  observer ??= new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) target.toggleAttribute('data-seen', isIntersecting);
  });
  observer.observe(card);
}

export const unwatch = (card: Element) => observer?.unobserve(card);
