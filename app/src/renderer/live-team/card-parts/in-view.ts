// Endless animations cost frames, so they run only on cards in view, marked with `data-seen`.

let observer: IntersectionObserver | undefined;

export function watchInView(card: Element) {
  observer ??= new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) target.toggleAttribute('data-seen', isIntersecting);
  });
  observer.observe(card);
}

export const unwatch = (card: Element) => observer?.unobserve(card);
