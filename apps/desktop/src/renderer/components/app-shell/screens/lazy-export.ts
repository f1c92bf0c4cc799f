import { lazy, type ComponentType } from 'react';

/** A component that is loaded when it is first drawn, by its name in its file. */
export function lazyExport<Module, Name extends keyof Module>(load: () => Promise<Module>, name: Name): Module[Name] {
  return lazy(async () => ({ default: (await load())[name] as ComponentType })) as Module[Name];
}
