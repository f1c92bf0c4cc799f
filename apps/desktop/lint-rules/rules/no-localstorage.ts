/*
 * Reports identifiers named localStorage, so window.localStorage is caught by its property name,
 * while a reference to a type of that name passes.
 */
import { problem } from './syntax.ts';

const MESSAGE =
  "Don't use localStorage directly. Settings belong in ~/.velto/preferences.json (readPreferences and " +
  'writePreferences of the client API); what only a window remembers goes through lib/storage.ts.';

export const noLocalStorage = problem("One module uses the browser's store", (report) => ({
  Identifier(node) {
    if (node.name === 'localStorage' && node.parent.type !== 'TSTypeReference') report(node, MESSAGE);
  },
}));
