/*
 * Shows an island that moves between a small toolbar and two confirm forms, next to a panel that
 * tunes its motion. `ToolbarToConfirmTransitionDemo` owns all shared state and hands the same
 * `navigation` to the island, its views and the options panel, so each of them can change the
 * view. Closing only flips a flag: `AnimatePresence` keeps the island on screen until its exit has
 * run. Clicking the highlighted text records where it sits and brings the island back from there.
 */
import {
  Island,
  IslandContentView,
  IslandFollowUpContentView,
  useIslandNavigation,
  type IslandActiveViewSize,
  type IslandMorphTarget,
  type IslandNavigation,
} from '@velto/ui/island';
import { CornerDownRight, MessageCircleMore } from 'lucide-react';
import { AnimatePresence } from 'motion/react';
import { useState } from 'react';
import { Button } from '../../../components/ui/button.tsx';
import { entry } from '../../registry/entry.ts';
import { log } from '../log.ts';
import { Segments } from '../Segments.tsx';
import { IslandOptions, type IslandViewId } from './IslandOptions.tsx';

type AskScope = 'selection' | 'full';

/**
 * The toolbar pushes a form onto the stack, and both submitting and cancelling reset to 'compact'
 * instead of popping, so the toolbar is reached however the form was opened, even when the form
 * was the initial view.
 */
function Views({ navigation }: { navigation: IslandNavigation<IslandViewId> }) {
  // Held above the views, so the chosen scope survives switching between them. It falls back to
  // 'selection' when the island unmounts.
  const [scope, setScope] = useState<AskScope>('selection');
  const leave = () => navigation.reset('compact');
  // Called during render to build a submit handler, so the label carries the scope of that render:
  // after choosing the whole answer, the log line starts with 'Ask (full):'.
  const send = (what: string) => (text: string) => {
    log(what)(text);
    leave();
  };
  return (
    <>
      <IslandContentView id="compact" className="flex gap-0.5 p-1">
        <Button variant="ghost" size="sm" onClick={() => navigation.push('confirm-follow-up')}>
          <CornerDownRight />
          Follow up
        </Button>
        <Button variant="ghost" size="sm" onClick={() => navigation.push('confirm-ask-inline')}>
          <MessageCircleMore />
          Ask inline
        </Button>
      </IslandContentView>
      <IslandFollowUpContentView
        id="confirm-follow-up"
        title="Follow up"
        placeholder="A note for the next message"
        submitLabel="Save"
        onSubmit={send('Follow up:')}
        onCancel={leave}
      />
      <IslandFollowUpContentView
        id="confirm-ask-inline"
        title="Ask inline"
        placeholder="What would you like to know?"
        submitLabel="Ask"
        onSubmit={send(`Ask (${scope}):`)}
        onCancel={leave}
      >
        <Segments labels={{ selection: 'Selection', full: 'Whole answer' }} value={scope} onChange={setScope} />
      </IslandFollowUpContentView>
    </>
  );
}

function ToolbarToConfirmTransitionDemo({ initialView }: { initialView: IslandViewId }) {
  const navigation = useIslandNavigation(initialView);
  const [size, setSize] = useState<IslandActiveViewSize>();
  // These values must lie within the slider ranges in `IslandOptions`: 270 of 0 to 360, 40 of 0 to
  // 240, and 0.25 of 0.06 to 1.
  const [offset, setOffset] = useState({ angleDeg: 270, distancePx: 40, startScale: 0.25 });
  const [useMorph, setUseMorph] = useState(true);
  const [isMounted, setMounted] = useState(true);
  // Empty until the text is first clicked, so the first appearance has nothing to morph from even
  // with `useMorph` on.
  const [target, setTarget] = useState<IslandMorphTarget>();
  // Shared by the island's own close and the panel's button. The size is not dropped here but in
  // `onExitComplete`, so the panel goes on showing a size while the exit animation runs.
  const clear = () => setMounted(false);
  const show = (from: Element) => {
    // The rectangle is a snapshot in viewport coordinates. It is taken anew on every click because
    // scrolling or resizing may have moved the text since.
    setTarget(from.getBoundingClientRect());
    // Only a closed island goes back to the toolbar. A click while it is open updates the target
    // and leaves the current form alone. During the exit animation the flag is already false, so a
    // click then counts as reopening.
    if (!isMounted) navigation.reset('compact');
    setMounted(true);
  };
  return (
    <div className="flex w-full flex-wrap items-center justify-center gap-6">
      <div className="bg-fill-1 flex h-100 min-w-88 flex-1 flex-col items-center rounded-xl p-4">
        <button
          type="button"
          className="bg-accent/15 rounded-xs px-1"
          onClick={({ currentTarget }) => show(currentTarget)}
        >
          Click this selection to bring the island back
        </button>
        <div className="my-auto">
          <AnimatePresence onExitComplete={() => setSize(undefined)}>
            {isMounted && (
              <Island
                label="Selection"
                activeViewId={navigation.current}
                sourceOffset={offset}
                morphFrom={useMorph ? target : undefined}
                onActiveViewSizeChange={setSize}
                onBack={navigation.canPop ? navigation.pop : undefined}
                onClose={clear}
              >
                <Views navigation={navigation} />
              </Island>
            )}
          </AnimatePresence>
        </div>
      </div>
      <IslandOptions
        {...{ navigation, offset, useMorph }}
        activeViewSize={size}
        onToggleMorph={() => setUseMorph(!useMorph)}
        onOffsetChange={setOffset}
        isIslandMounted={isMounted}
        onClearIsland={clear}
      />
    </div>
  );
}

/**
 * The key remounts the demo whenever the control picks another initial view. Without it, the
 * running demo would keep its state. The remount also puts the sliders, the morph switch and the
 * open flag back to their defaults.
 */
const Demo = (props: { initialView: IslandViewId }) => (
  <ToolbarToConfirmTransitionDemo key={props.initialView} {...props} />
);

export const entries = [
  entry(Demo, {
    id: 'container-transition-popover-confirm',
    name: 'Island Scratch (Toolbar → Confirm)',
    category: 'Island',
    description: 'Generic Island + IslandContentView primitives with backstack navigation and unified transitions.',
    controls: {
      initialView: {
        options: {
          Compact: 'compact',
          'Confirm: Follow up': 'confirm-follow-up',
          'Confirm: Ask inline': 'confirm-ask-inline',
        },
      },
    },
    variants: {
      Compact: { initialView: 'compact' },
      'Follow up Confirm': { initialView: 'confirm-follow-up' },
      'Ask Inline Confirm': { initialView: 'confirm-ask-inline' },
    },
    notes: { initialView: 'Initial island view' },
  }),
];
