import { useEffect, useState, lazy, type ComponentType } from 'react';
import { afterDrawing } from './after-drawing.ts';

/**
 * Code that is fetched apart from the page, and a hook that gives it once it is there. Not `lazy`: React holds back
 * for 300 ms what has once suspended, even if its code was there at once.
 */
export function loadedLater<Module>(fetchModule: () => Promise<Module>) {
  let loaded: Module | undefined;
  const load = async () => (loaded = await fetchModule());

  function useModule(): Module | undefined {
    const [module, setModule] = useState(loaded);
    const [failure, setFailure] = useState<Error>();
    useEffect(() => {
      if (!module) afterDrawing().then(load).then(setModule, setFailure);
    }, [module]);
    if (failure) throw failure;
    return module;
  }

  /** A failure shows when the module is used. */
  const loadAhead = () => void load().catch(() => undefined);
  return { useModule, loadAhead };
}

/** A component that is loaded when it is first drawn, by its name in its file. */
export function lazyExport<Module, Name extends keyof Module>(load: () => Promise<Module>, name: Name): Module[Name] {
  return lazy(async () => ({ default: (await load())[name] as ComponentType })) as Module[Name];
}
