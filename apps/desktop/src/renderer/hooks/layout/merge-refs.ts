import type { Ref } from 'react';

/** One reference that serves several. */
export function mergeRefs<Target>(...refs: (Ref<Target> | undefined)[]): (target: Target | null) => void {
  const cleanUps = new Map<unknown, () => void>();
  return (target) => {
    for (const ref of refs) {
      if (typeof ref === 'function') {
        // A callback that answered with a clean-up expects that instead of null.
        const cleanUp = target === null && cleanUps.has(ref) ? cleanUps.get(ref)?.() : ref(target);
        if (typeof cleanUp === 'function') cleanUps.set(ref, cleanUp);
        else cleanUps.delete(ref);
      } else if (ref) ref.current = target;
    }
  };
}
