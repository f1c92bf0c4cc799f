import { useCallback, useState, type ReactNode } from 'react';

interface Place {
  isNear: boolean;
  /** Somebody has clicked in it, and may have typed there. */
  isUsed: boolean;
  element: Element;
  show: (isShown: boolean) => void;
}

const NEAR = '400px';
/** Of those that left the view: whoever scrolls back finds the last ones as they were. */
const MOST_KEPT = 4;
/** Many at once would hold up the window, and nobody reads what only flies by. */
const APART_MS = 50;

const waiting = new Set<Place>();
/** Who left the view last comes last. */
const shown = new Set<Place>();
let timer: ReturnType<typeof setTimeout> | undefined;

function showNext(): void {
  // The last to come near is what somebody scrolls towards.
  const place = [...waiting].at(-1);
  timer = place && setTimeout(showNext, APART_MS);
  if (!place) return;
  waiting.delete(place);
  shown.add(place);
  place.show(true);
}

function enter(place: Place): void {
  place.isNear = true;
  if (shown.has(place)) return;
  waiting.add(place);
  timer ??= setTimeout(showNext);
}

/** A click in a frame tells the window nothing, and from one frame to the next not even that its focus has moved. */
function noteUsed(): void {
  for (const place of shown) place.isUsed ||= place.element.contains(document.activeElement);
}

addEventListener('blur', noteUsed);
addEventListener('pointerout', noteUsed);

function leave(place: Place): void {
  noteUsed();
  place.isNear = false;
  waiting.delete(place);
  if (!shown.delete(place)) return;
  shown.add(place);
  const kept = [...shown].filter(({ isNear, isUsed }) => !isNear && !isUsed);
  for (const oldest of kept.slice(0, -MOST_KEPT)) {
    shown.delete(oldest);
    oldest.show(false);
  }
}

function watch(element: Element, show: Place['show']): () => void {
  const place: Place = { isNear: false, isUsed: false, element, show };
  const observer = new IntersectionObserver(
    (changes) => (changes.at(-1)!.isIntersecting ? enter(place) : leave(place)),
    { rootMargin: NEAR, scrollMargin: NEAR },
  );
  observer.observe(element);
  return () => {
    observer.disconnect();
    waiting.delete(place);
    shown.delete(place);
  };
}

/** For frames: each is a process of its own, so only those in view, and a few that were, are there. */
export function WhileNear({ className, children }: { className: string; children: ReactNode }) {
  const [isShown, setShown] = useState(false);
  const place = useCallback((element: HTMLDivElement) => watch(element, setShown), []);
  return (
    <div ref={place} className={className}>
      {isShown && children}
    </div>
  );
}
