import { CATEGORIES, type CategoryGroup, type ComponentEntry } from './types.ts';

export type * from './types.ts';

const files = import.meta.glob<{ entries?: ComponentEntry[] }>('../entries/**/*.tsx', { eager: true });

/** What the files under `entries/` export as `entries`. */
export const componentRegistry: ComponentEntry[] = Object.values(files).flatMap(({ entries = [] }) => entries);

export const getComponentById = (id: string | null | undefined) => componentRegistry.find((entry) => entry.id === id);

export const getCategories = (): CategoryGroup[] =>
  CATEGORIES.map((name) => ({
    name,
    components: componentRegistry.filter(({ category }) => category === name),
  })).filter(({ components }) => components.length > 0);
