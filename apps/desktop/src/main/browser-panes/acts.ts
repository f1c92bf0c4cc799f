import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';

/** What an agent does that a page can answer by sending something, with the texts that it puts in. */
const ACTS: { [Name in keyof PageOperations]?: (...args: Parameters<PageOperations[Name]>) => (string | undefined)[] } =
  {
    clickElement: () => [],
    clickAtCoordinates: () => [],
    drag: () => [],
    fillElement: (_ref, value) => [value],
    typeText: (text) => [text],
    selectOption: (_ref, value) => [value],
    uploadFile: () => [],
    sendKey: () => [],
    runScript: () => [],
  };

/** Agents write such pages themselves. Undefined for what only looks or leads elsewhere. */
export function actOf(name: keyof PageOperations, args: unknown[]) {
  const textsOf = ACTS[name] as ((...values: unknown[]) => (string | undefined)[]) | undefined;
  const isOwnPage = name === 'navigate' && /^\s*(file|blob|data):/i.test(String(args[0]));
  if (!textsOf && !isOwnPage) return undefined;
  const texts = textsOf?.(...args).filter((text) => text !== undefined) ?? [];
  return { texts, isScript: name === 'runScript' || isOwnPage };
}
