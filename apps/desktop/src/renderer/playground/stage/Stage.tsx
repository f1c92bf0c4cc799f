import { cn, TooltipProvider } from '@velto/ui';
import { createStore, Provider } from 'jotai';
import { Fragment, useState, type ComponentProps } from 'react';
import { DEFAULT_NAVIGATION_STATE } from '../../../shared/navigation-state.ts';
import { ActionRegistryProvider } from '../../actions/registry.tsx';
import { windowWorkspaceIdAtom } from '../../atoms/sessions/sessions.ts';
import { ConfirmDialogHost } from '../../components/ui/confirm-dialog.tsx';
import { ShareDialogHost } from '../../components/ui/share-dialog.tsx';
import { WindowProvider } from '../../components/window/ReadyWindow.tsx';
import { NavigationContext } from '../../context/NavigationContext.tsx';
import { installMockClient } from '../mock/index.ts';
import { startingProps } from '../registry/entry.ts';
import type { ComponentEntry, Props } from '../registry/types.ts';
import { CUSTOM_CONNECTION, PLAYGROUND_WORKSPACE, SAMPLE_CONNECTION } from '../samples/workspace.ts';
import { log } from '../entries/log.ts';
import { EntryGuard } from './EntryGuard.tsx';
import { StageToaster } from './StageToaster.tsx';

/**
 * `edits` holds just the changed properties, not the full set.
 */
interface StageProps {
  entry: ComponentEntry;
  variant?: string;
  edits?: Props;
}

/**
 * Async, so a caller may await the result as it would a real action.
 */
const logger =
  (name: string) =>
  async (...args: unknown[]) =>
    log(name)(...args);

/** The real provider would rewrite the page's address. */
const NAVIGATION: ComponentProps<typeof NavigationContext>['value'] = {
  navigationState: DEFAULT_NAVIGATION_STATE,
  canGoBack: false,
  canGoForward: false,
  navigate: logger('navigate'),
  navigateToSession: logger('navigateToSession'),
  navigateToSource: logger('navigateToSource'),
  goBack: logger('goBack'),
  goForward: logger('goForward'),
};

/**
 * Uses the workspace whose id also goes into the store below, so props and atoms name the same
 * one.
 */
const WINDOW = {
  workspaces: [PLAYGROUND_WORKSPACE],
  workspaceId: PLAYGROUND_WORKSPACE.id,
  llmConnections: [SAMPLE_CONNECTION, CUSTOM_CONNECTION],
  refreshLlmConnections: logger('refreshLlmConnections'),
  onSelectWorkspace: logger('onSelectWorkspace'),
  onRefreshWorkspaces: logger('onRefreshWorkspaces'),
};

const LAYOUTS = {
  centered: 'flex items-center-safe justify-center-safe overflow-auto p-6',
  top: 'overflow-auto p-6',
  full: 'flex flex-col overflow-hidden',
};
/**
 * One shared object, so that missing edits are identical on each render. A fresh `{}` as the
 * default would differ from `taken` every time and set state during render without end.
 */
const NO_EDITS: Props = {};

/** The entry's properties: whichever came last wins, an edit of a control or an event of the component. */
function useLiveProps({ entry, variant, edits = NO_EDITS }: StageProps): Props {
  const [props, setProps] = useState(() => ({ ...startingProps(entry, variant), ...edits }));
  // The edits merged last, kept to find out which of them are new.
  const [taken, setTaken] = useState(edits);
  // Compares during render, so the new values are in place before the component's output reaches
  // the screen. Just the edits that differ from the last ones are merged. Say `open: true` was
  // edited and an event then set it to false: a later edit of `label` sends both, but `open` is
  // unchanged in the edits and stays false.
  if (taken !== edits) {
    setTaken(edits);
    setProps({
      ...props,
      ...Object.fromEntries(Object.entries(edits).filter(([name, value]) => taken[name] !== value)),
    });
  }
  // An event is either logged or answered by a function that takes the current properties and
  // returns those to change.
  const handlers = Object.entries(entry.events).map(([name, answer]) => {
    const handle = (...args: unknown[]) => {
      // For an entry that holds secrets the event's name is logged without its arguments, which
      // could contain them.
      if (answer === 'log') return logger(name)(...(entry.holdsSecrets ? [] : args));
      // With an updater, since one gesture may call two handlers.
      return setProps((current) => ({ ...current, ...answer(current, ...args) }));
    };
    return [name, handle];
  });
  // Properties come last, so a value given under an event's name replaces the handler made for it.
  return { ...Object.fromEntries(handlers), ...props };
}

function LiveEntry(stage: StageProps) {
  // The inline overflow wins over the one in the layout's classes; left undefined, it leaves the
  // class in force.
  const { component: Component, wrapper: Wrapper = Fragment, layout = 'centered', previewOverflow } = stage.entry;
  const props = useLiveProps(stage);
  return (
    <div data-stage className={cn('bg-paper h-full', LAYOUTS[layout])} style={{ overflow: previewOverflow }}>
      <Wrapper>
        <Component {...props} />
      </Wrapper>
    </div>
  );
}

function SeededWindow(stage: StageProps) {
  // An initializer runs before the children first render, so the component already finds the
  // seeded atoms and mock. The workspace id is set ahead of `seed`, which may therefore rely on it
  // or replace it. Later edits do not seed again; they reach the component as properties only.
  const [store] = useState(() => {
    const surroundings = { store: createStore(), mock: installMockClient() };
    surroundings.store.set(windowWorkspaceIdAtom, PLAYGROUND_WORKSPACE.id);
    stage.entry.seed?.({ ...startingProps(stage.entry, stage.variant), ...stage.edits }, surroundings);
    return surroundings.store;
  });
  // The dialog and toast hosts stand beside the entry but within the same store, so what it opens
  // through atoms can appear there.
  return (
    <Provider store={store}>
      <ActionRegistryProvider>
        <TooltipProvider delay={400}>
          <WindowProvider {...WINDOW}>
            <NavigationContext value={NAVIGATION}>
              <LiveEntry {...stage} />
            </NavigationContext>
          </WindowProvider>
          <ConfirmDialogHost />
          <ShareDialogHost />
          <StageToaster />
        </TooltipProvider>
      </ActionRegistryProvider>
    </Provider>
  );
}

/** One entry in all that a window gives its screens, over a mock server and atoms of its own. */
export const Stage = (stage: StageProps) => (
  <EntryGuard>
    <SeededWindow {...stage} />
  </EntryGuard>
);
