/*
 * Joins the commands of the app to the components that carry them out. Components register
 * handlers while they are mounted, and one listener on the window turns a key press into at most
 * one call: it walks the table of actions in order and takes the first whose key, condition and
 * handler all fit. The provider creates one registry and shares it by context, so menus and labels
 * use the same handlers and hotkeys as the keyboard.
 */
import { createContext, useContext, useEffect, useState, type DependencyList, type ReactNode } from 'react';
import { useLatest } from '../lib/use-latest.ts';
import { actionList, actions, type ActionDefinition, type ActionId } from './definitions.ts';
import { formatHotkey, matchesHotkey } from './hotkeys.ts';
import { evaluateWhen, getKeybindingContext } from './keybinding-context.ts';
import { findPlaceKey, TERMINAL_KEYS } from './place-keys.ts';

export interface ActionHandler {
  actionId: ActionId;
  handler: () => void;
  /**
   * Asked anew at each press or call; without it the handler is always available.
   */
  enabled?: () => boolean;
}

export interface ActionRegistryContextType {
  register(handler: ActionHandler): () => void;
  execute(id: ActionId): void;
  getHotkey(id: ActionId): string | null;
  getHotkeyDisplay(id: ActionId): string | null;
  getAction(id: ActionId): ActionDefinition;
  /**
   * Read at each lookup, but a change to this map draws nothing anew by itself.
   */
  userOverrides: Map<ActionId, string | null>;
}

interface Registry extends ActionRegistryContextType {
  dispatch(event: KeyboardEvent): void;
}

export function createActionRegistry(): Registry {
  const handlers = new Map<ActionId, ActionHandler[]>();
  const userOverrides = new Map<ActionId, string | null>();
  // Of several handlers for one action, the one registered first wins, unless it is disabled at
  // the moment.
  const findEnabled = (id: ActionId) => handlers.get(id)?.find(({ enabled }) => !enabled || enabled());
  // An entry of null takes the key away, whereas a missing entry leaves the default; `get` alone
  // couldn't tell them apart.
  const getHotkey = (id: ActionId): string | null =>
    userOverrides.has(id) ? (userOverrides.get(id) ?? null) : actions[id].defaultHotkey;
  return {
    userOverrides,
    getHotkey,
    getAction: (id) => actions[id],
    getHotkeyDisplay: (id) => {
      const hotkey = getHotkey(id);
      return hotkey && formatHotkey(hotkey);
    },
    // Checks neither `when` nor `leavesView`, which hold for key presses only. Without an enabled
    // handler nothing happens.
    execute: (id) => findEnabled(id)?.handler(),
    register: (handler) => {
      const list = handlers.get(handler.actionId) ?? [];
      handlers.set(handler.actionId, list);
      list.push(handler);
      return () => {
        // A second call finds -1, and `splice(-1, 1)` would remove somebody else's handler.
        const index = list.indexOf(handler);
        if (index >= 0) list.splice(index, 1);
      };
    },
    dispatch: (event) => {
      // Escape and Shift+Tab go back among the words that an input method offers. Korean is composed as long as it's typed,
      // and must not keep the other commands away.
      if (event.isComposing && !event.metaKey && !event.ctrlKey) return;
      const context = getKeybindingContext(event);
      // A way out counts as its action's key whatever hotkey that action has. Outside a terminal
      // this is false and equals no id.
      const wayOut = context.terminalFocus && findPlaceKey(TERMINAL_KEYS, event);
      // Ctrl+B, Escape and Shift+Tab mean something to the programs in a terminal.
      if (context.terminalFocus && !event.metaKey && !(event.ctrlKey && event.shiftKey)) return;
      for (const { id, when, leavesView } of actionList) {
        const hotkey = getHotkey(id);
        const isMeant = id === wayOut || (hotkey && matchesHotkey(event, hotkey));
        // Goes on instead of stopping, so that actions with the same key can divide it by their
        // conditions.
        if (!isMeant || !evaluateWhen(when, context)) continue;
        const found = findEnabled(id);
        // With no handler to take it, the press stays free for a later action, and in the end for
        // the focused element.
        if (!found) continue;
        event.preventDefault();
        event.stopPropagation();
        // The view would take the dialog along, and what is being typed in it.
        if (!leavesView || !context.dialogFormFocus) found.handler();
        return;
      }
    },
  };
}

const ActionRegistryContext = createContext<ActionRegistryContextType | null>(null);

export function ActionRegistryProvider({ children }: { children: ReactNode }) {
  // Passed as a function, so that React calls it for the first render only; a new registry would
  // have lost all handlers.
  const [registry] = useState(createActionRegistry);
  useEffect(() => {
    // Before the focused element and every overlay: a command's key never reaches them.
    window.addEventListener('keydown', registry.dispatch, { capture: true });
    return () => window.removeEventListener('keydown', registry.dispatch, { capture: true });
  }, [registry]);
  return <ActionRegistryContext value={registry}>{children}</ActionRegistryContext>;
}

export function useActionRegistry(): ActionRegistryContextType {
  const registry = useContext(ActionRegistryContext);
  if (!registry) throw new Error('useActionRegistry must be used within ActionRegistryProvider');
  return registry;
}

interface UseActionOptions {
  enabled?: () => boolean;
}

/** Carries out an action for as long as the component is mounted, with the handler of its last render. */
export function useAction(
  actionId: ActionId,
  handler: () => void,
  options?: UseActionOptions,
  _deps: DependencyList = [],
): void {
  const registry = useActionRegistry();
  const latest = useLatest({ handler, options });
  // Settled at the first render: an `enabled` that only appears later is not asked.
  const [hasPredicate] = useState(options?.enabled !== undefined);
  useEffect(
    () =>
      registry.register({
        actionId,
        // Looked up at the call, so a new handler needs no new registration, which would move it
        // behind the others of its action.
        handler: () => latest().handler(),
        ...(hasPredicate && { enabled: () => latest().options?.enabled?.() ?? false }),
      }),
    [registry, actionId, hasPredicate, latest],
  );
}

export const useHotkeyLabel = (actionId: ActionId): string | null => useActionRegistry().getHotkeyDisplay(actionId);

export function useActionLabel(actionId: ActionId) {
  const { label, description } = actions[actionId];
  return { label, description, hotkey: useHotkeyLabel(actionId) };
}
