/*
 * Registers the playground entries for the chat: the whole page, then its parts, from answers and
 * message bubbles to sign-in cards, background tasks and hints. Small builders make the message
 * props, so a variant states just what sets it apart. The task bar takes its tasks from an atom,
 * which its entry fills through `seed`. The processing sign needs a start time, so two wrappers
 * turn a number of elapsed seconds into one.
 */
import type { Message } from '@velto/core/index';
import { CollapsibleMarkdownProvider, Markdown } from '@velto/ui';
import { useState, type ComponentProps } from 'react';
import { backgroundTasksAtomFamily } from '../../../atoms/sessions/background-tasks.ts';
import { ActiveTasksBar } from '../../../components/chat/badges/ActiveTasksBar.tsx';
import { AuthRequestCard } from '../../../components/chat/messages/AuthRequestCard.tsx';
import { EmptyStateHint, getHintCount, getHintTemplate } from '../../../components/chat/messages/EmptyStateHint.tsx';
import { MessageBubble } from '../../../components/chat/messages/MessageBubble.tsx';
import { ProcessingIndicator } from '../../../components/chat/ProcessingIndicator.tsx';
import { ChatPage } from '../../../pages/ChatPage.tsx';
import { entry } from '../../registry/entry.ts';
import { backgroundTask, SAMPLE_SESSION_ID as sessionId } from '../../samples/composer.ts';
import { customerSupport } from '../../samples/workflows.ts';
import { ChatColumn } from '../frames.tsx';

/**
 * Spread first into an entry, so fields written after it win. The whole chat page goes without it
 * and has its own category.
 */
const facts = { category: 'Chat Messages', wrapper: ChatColumn } as const;

/**
 * Returns `{ message }`, ready to spread into props. The role doubles as the id, so two messages
 * of one role would share an id in a list. `more` comes last and can replace the defaults, the id
 * included.
 */
const said = (role: Message['role'], content: string, more?: Partial<Message>) => ({
  message: { id: role, role, content, timestamp: 0, ...more },
});

/**
 * Starts from a pending credential request on each call. `{ authStatus: 'completed' }` therefore
 * replaces `pending`, but that message has no `authCredentialMode`, because the `bearer` of the
 * sample is not among the defaults.
 */
const createAuthMessage = (more: Partial<Message>) =>
  said('auth-request', 'Authentication required for Billing', {
    authRequestId: 'req-billing',
    authSourceSlug: 'billing',
    authSourceName: 'Billing',
    authRequestType: 'credential',
    authStatus: 'pending',
    ...more,
  });

/**
 * Serves as the lower limit of the control and as the floor in StartedProcessing, where a
 * `cycleMs` of 0 becomes 500 and 1500 stays.
 */
const SHORTEST_CYCLE_MS = 500;
/**
 * Names count from 1 and indexes from 0, so `Hint 1` has index 0. Variants and notes are both made
 * from this list, which keeps their keys equal.
 */
const HINTS = Array.from({ length: getHintCount() }, (_, hintIndex) => ({ name: `Hint ${hintIndex + 1}`, hintIndex }));

const AssistantMessage = ({ content }: { content: string }) => (
  <CollapsibleMarkdownProvider>
    <Markdown collapsible>{content}</Markdown>
  </CollapsibleMarkdownProvider>
);

type ProcessingProps = ComponentProps<typeof ProcessingIndicator> & { elapsed: number; cycleMs: number };

function StartedProcessing({ elapsed, cycleMs, ...props }: ProcessingProps) {
  // Taken once, at mount: with `elapsed` 45 the start lies 45,000 ms back. Worked out anew on each
  // render, the start would move along with the clock and the count would not grow.
  const [startTime] = useState(() => Date.now() - elapsed * 1000);
  // An emptied field gives 0.
  return <ProcessingIndicator {...props} startTime={startTime} cycleMs={Math.max(SHORTEST_CYCLE_MS, cycleMs)} />;
}

/**
 * A new `elapsed` makes a new key and so a new mount, which takes the start time afresh. Other
 * props, such as `cycleMs`, change without resetting the count.
 */
const Processing = (props: ProcessingProps) => <StartedProcessing key={props.elapsed} {...props} />;

export const entries = [
  entry(ChatPage, {
    id: 'chat-page',
    name: 'Whole Chat',
    category: 'Chat',
    layout: 'full',
    description: 'A message plays a whole turn with its permission question; one with "error" in it fails.',
    sample: { sessionId: 's1' },
    variants: { Requests: { sessionId: 's6' }, 'Formulas and diagrams': { sessionId: 's4' } },
  }),
  entry(AssistantMessage, {
    ...facts,
    id: 'assistant-message',
    name: 'Answer',
    description: 'The text of an answer',
    controls: { content: customerSupport.response.text },
  }),
  entry(MessageBubble, {
    ...facts,
    id: 'message-bubble',
    name: 'Messages',
    description: 'What the user and the system say',
    sample: { sessionId, ...said('user', 'Why is the export slow?') },
    events: { onOpenFile: 'log', onOpenUrl: 'log', onRetry: 'log' },
    variants: {
      Queued: said('user', 'And the import?', { isQueued: true }),
      Status: said('status', 'Compacting conversation...'),
      Compacted: said('info', '', { statusType: 'compaction_complete' }),
      Warning: said('warning', 'The context is almost full.'),
      Error: said('error', 'The model is overloaded.'),
    },
  }),
  entry(Processing, {
    ...facts,
    id: 'processing-indicator',
    name: 'Processing',
    description: 'The sign that the agent works',
    controls: {
      cycleMs: { value: 10_000, min: SHORTEST_CYCLE_MS, step: 500 },
      counting: true,
      elapsed: { value: 0, min: 0 },
    },
    variants: {
      'Fast cycle': { cycleMs: 1500 },
      'With a status': { statusMessage: 'Running the tests' },
      'After a while': { elapsed: 45 },
      'Standing still': { elapsed: 45, counting: false },
    },
    notes: {
      cycleMs: 'Milliseconds between two messages',
      counting: 'Whether the seconds advance by themselves',
      elapsed: 'Seconds that have passed at the start',
    },
  }),
  entry(AuthRequestCard, {
    ...facts,
    id: 'auth-request-card',
    name: 'Sign-in card',
    description: 'A request to sign in, and how it ended',
    holdsSecrets: true,
    controls: { isInteractive: true },
    sample: { sessionId, ...createAuthMessage({ authCredentialMode: 'bearer' }) },
    variants: {
      Basic: createAuthMessage({ authCredentialMode: 'basic', authPasswordRequired: false }),
      Headers: createAuthMessage({ authCredentialMode: 'multi-header', authHeaderNames: ['X-Key', 'X-App'] }),
      Google: createAuthMessage({ authRequestType: 'oauth-google' }),
      Slack: createAuthMessage({ authRequestType: 'oauth-slack' }),
      Microsoft: createAuthMessage({ authRequestType: 'oauth-microsoft' }),
      Completed: createAuthMessage({ authStatus: 'completed', authEmail: 'ada@example.com' }),
      Cancelled: createAuthMessage({ authStatus: 'cancelled' }),
      Failed: createAuthMessage({ authStatus: 'failed', authError: 'The key was refused.' }),
    },
  }),
  entry(ActiveTasksBar, {
    ...facts,
    id: 'active-tasks-bar',
    name: 'Background tasks',
    description: 'Agents and shells that go on by themselves',
    sample: { sessionId },
    // Fills the atom for the same session id that `sample` gives to the bar; under another id the
    // bar would not find these tasks. The four cover running, completed, failed and orphaned.
    seed: (_, { store }) =>
      store.set(backgroundTasksAtomFamily(sessionId), [
        backgroundTask('shell', 'running', 'Watch the build'),
        { ...backgroundTask('workflow', 'completed', 'Review all packages'), agentsCompleted: 4 },
        backgroundTask('agent', 'failed'),
        backgroundTask('agent', 'orphaned', 'Search the logs'),
      ]),
  }),
  entry(EmptyStateHint, {
    ...facts,
    id: 'empty-state-hint',
    name: 'Hints',
    description: 'An example of what to ask',
    controls: { hintIndex: { value: 0, min: 0, max: getHintCount() - 1 } },
    variants: Object.fromEntries(HINTS.map(({ name, hintIndex }) => [name, { hintIndex }])),
    notes: Object.fromEntries(HINTS.map(({ name, hintIndex }) => [name, getHintTemplate(hintIndex)])),
  }),
];
