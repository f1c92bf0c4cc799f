/**
 * The style `no-hasty-clicks` holds off the pointer only. Whoever goes from button to button by keys would answer with
 * the next Enter what has just come between them.
 */
export function ignoreHastyKeys(): void {
  addEventListener(
    'click',
    (event) => {
      const animations = (event.target as Element).closest('.no-hasty-clicks')?.getAnimations() ?? [];
      if (!animations.some((animation) => (animation as CSSAnimation).animationName === 'ignore-pointer')) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
}
