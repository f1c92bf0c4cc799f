/*
 * Puts browser components into mock surroundings so that their looks can be tried without a real
 * browser window. The empty state and the frame share one prompt handler, which opens a deep link
 * to a new session. The tab strip shows the instances of a preset, and the trace sets canned turns
 * beside a skeleton page, with one run state driving both the activities and the response of each
 * card. The frame's current URL is the only local state; the rest comes in as props.
 */
import { useState, type ComponentProps } from 'react';
import { routes } from '../../../../shared/routes.ts';
import { BrowserControls } from '../../../components/browser/BrowserControls.tsx';
import { BrowserEmptyStateCard, type PromptSample } from '../../../components/browser/BrowserEmptyStateCard.tsx';
import { BrowserTabStrip } from '../../../components/browser/BrowserTabStrip.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { MOCK_BROWSER_PRESETS } from '../../samples/browser-instances.ts';
import {
  applyRunState,
  getScenarioResponse,
  getScenarioTurns,
  type RunState,
  type Scenario,
} from '../../samples/browser-turns.ts';
import { FoldingTurnCard } from '../chat/FoldingTurnCard.tsx';
import { log } from '../log.ts';
import { AgentOverlay, BrowserEdgeShaderFx, CursorPulse, type AgentVisualState } from './live-effects.tsx';

/**
 * `Required` turns the card's optional props into mandatory ones, so the registry has to give a
 * value for each. The handler is left out because the previews supply it themselves.
 */
type EmptyStateProps = Required<Omit<ComponentProps<typeof BrowserEmptyStateCard>, 'onPromptSelect' | 'children'>>;

const FRAME = 'border-line-strong flex h-175 w-full overflow-hidden rounded-lg border';

/**
 * Acts on the running app instead of logging: the prompt's `full` text goes into a new-session
 * route with `send: true`. A rejected call ends in a console warning, so the click handler never
 * has to deal with it.
 */
function openPrompt({ full }: PromptSample): void {
  desktopApi()
    .openUrl(`velto://${routes.action.newSession({ input: full, send: true })}`)
    .catch((error: unknown) => console.warn('[BrowserEmptyState] Failed to open prompt deep link:', error));
}

/**
 * The `*:` classes style direct children, which is why the three tiles are bare divs. The bar
 * widths double as React keys and must stay distinct.
 */
const SkeletonPage = () => (
  <div className="flex w-full flex-col gap-4">
    <div className="border-line bg-fill-1 h-10 rounded-lg border backdrop-blur-sm" />
    <div className="*:bg-fill-2 grid h-24 grid-cols-3 gap-3 *:rounded-lg">
      <div />
      <div />
      <div />
    </div>
    <div className="flex flex-col gap-2">
      {['70%', '85%', '60%'].map((width) => (
        <div key={width} className="bg-fill-2 h-4 rounded-sm" style={{ width }} />
      ))}
    </div>
  </div>
);

export const BrowserEmptyStatePlayground = (props: EmptyStateProps) => (
  <div className={`${FRAME} p-8`}>
    <BrowserEmptyStateCard {...props} onPromptSelect={openPrompt} />
  </div>
);

interface FrameProps extends Pick<EmptyStateProps, 'showExamplePrompts' | 'showSafetyHint'> {
  initialUrl: string;
  loading: boolean;
  agentState: AgentVisualState;
  themeColor: string;
  surfaceMode: 'content' | 'empty-state';
  emptyStateTitle: string;
  emptyStateDescription: string;
}

export function BrowserFramePlayground(props: FrameProps) {
  // The controls carry prefixed names; renaming them here lets the object below be spread straight
  // onto the card.
  const { showExamplePrompts, showSafetyHint, emptyStateTitle: title, emptyStateDescription: description } = props;
  // React reads the initial value on the first render alone, so a later `initialUrl` shows up only
  // after a remount.
  const [url, setUrl] = useState(props.initialUrl);
  // The overlay measures itself against the `relative` box below the controls, so it covers the
  // page but not the address bar. It comes after the page in the markup and therefore paints on
  // top of it.
  return (
    <div className={`${FRAME} flex-col`}>
      <BrowserControls
        url={url}
        loading={props.loading}
        themeColor={props.themeColor || undefined}
        onNavigate={setUrl}
      />
      <div className="relative flex min-h-0 flex-1 p-6">
        {props.surfaceMode === 'content' ? (
          <SkeletonPage />
        ) : (
          <BrowserEmptyStateCard
            {...{ title, description, showExamplePrompts, showSafetyHint }}
            onPromptSelect={openPrompt}
          />
        )}
        <AgentOverlay state={props.agentState} />
      </div>
    </div>
  );
}

export function BrowserTabStripPlayground(props: {
  mockPreset: keyof typeof MOCK_BROWSER_PRESETS;
  activeSessionId: string;
}) {
  const panes = MOCK_BROWSER_PRESETS[props.mockPreset];
  // The counts overlap, since one instance can be loading, hidden and agent-controlled at the same
  // time; they need not add up to the number of tabs. An instance with `isVisible` unset counts as
  // hidden.
  const counts = [
    `${panes.length} tabs`,
    `${panes.filter(({ isLoading }) => isLoading).length} loading`,
    `${panes.filter(({ isVisible }) => !isVisible).length} hidden`,
    `${panes.filter(({ agentControlActive }) => agentControlActive).length} agent-controlled`,
  ];
  return (
    <section className="border-line-strong flex w-full max-w-225 flex-col gap-2 rounded-lg border p-4">
      <header className="flex items-baseline justify-between">
        <h3 className="font-semibold">Top Bar Browser Strip</h3>
        <span className="text-faint text-sm">Mock preview states</span>
      </header>
      <p className="text-muted text-sm">{counts.join(' • ')}</p>
      <div className="bg-background flex h-12 items-center justify-end rounded-md px-2">
        <BrowserTabStrip activeSessionId={props.activeSessionId || null} instancesOverride={panes} />
      </div>
      <p className="text-faint text-sm">Accent 1px border indicates a browser currently controlled by an agent.</p>
    </section>
  );
}

interface BrowserTraceSidebarSampleProps {
  scenario: Scenario;
  runState: RunState;
  sidebarWidth: number;
  hdrEffect: boolean;
  cursorPulse: boolean;
}

/**
 * Whether a card is complete is decided by comparing array references, so the test has to use the
 * untouched `activities` and not the result of `applyRunState`. With three turns and 'running',
 * the first two are complete and the third is still open; in the other run states all three are
 * complete. The first activity's id is the card's key, so it must differ from turn to turn.
 */
export function BrowserTraceSidebarSample({ scenario, runState, ...looks }: BrowserTraceSidebarSampleProps) {
  const turns = getScenarioTurns(scenario);
  // `min-w-0` lets the page give way while `shrink-0` holds the sidebar at its chosen width.
  return (
    <div className={FRAME}>
      <div className="from-fill-1 to-fill-3 relative min-w-0 flex-1 overflow-hidden bg-linear-to-br p-6">
        <SkeletonPage />
        {looks.hdrEffect && <BrowserEdgeShaderFx />}
        {looks.cursorPulse && <CursorPulse />}
      </div>
      <aside
        className="border-line flex shrink-0 flex-col gap-3 overflow-y-auto border-l p-3"
        style={{ width: looks.sidebarWidth }}
      >
        {turns.map((activities) => (
          <FoldingTurnCard
            key={activities[0]?.id}
            activities={applyRunState(activities, runState)}
            response={getScenarioResponse(scenario, runState)}
            isComplete={runState !== 'running' || activities !== turns.at(-1)}
            isExpanded
            compactMode
            onOpenFile={log('Open file:')}
            onOpenUrl={log('Open URL:')}
          />
        ))}
      </aside>
    </div>
  );
}
