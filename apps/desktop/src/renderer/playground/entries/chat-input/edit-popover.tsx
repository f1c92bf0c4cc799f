/*
 * Registers two playground entries: a button that opens the edit popover, and the compact chat on
 * its own inside the popover's panel. Sample conversations are built when the module loads and
 * reach the previews as props. The popover preview keeps no state and passes its controls through.
 * The chat preview first turns its messages and busy flag into a session, since that is what
 * ChatDisplay takes. Sending from it goes to the playground log and leaves the shown messages as
 * they are.
 */
import type { Message } from '@velto/core/index';
import { Pencil } from 'lucide-react';
import { useMemo } from 'react';
import { ChatDisplay } from '../../../components/chat/ChatDisplay.tsx';
import { EditPanel } from '../../../components/edit-popover/EditPanel.tsx';
import { EditPopover } from '../../../components/edit-popover/EditPopover.tsx';
import { Button } from '../../../components/ui/button.tsx';
import { entry } from '../../registry/entry.ts';
import { sampleChat } from '../../samples/sessions.ts';
import { log } from '../log.ts';

const BUG_LABEL = 'Add a "Bug" label with red color';
const BLOCKED_STATUS = 'Add a "Blocked" status in orange';
const CONTEXT = {
  label: 'Label Configuration',
  filePath: '/playground/labels/config.json',
  context: 'Playground demo of EditPopover component.',
};
const CONTENT_HEIGHT = 300;

/** The user and the agent take turns. */
const exchange = (...texts: string[]): Message[] =>
  texts.map((content, index) => ({
    id: `msg-${index + 1}`,
    role: index % 2 ? 'assistant' : 'user',
    content,
    timestamp: Date.now() + index,
  }));

/**
 * Two texts give `msg-1` from the user and `msg-2` from the assistant. Ids start again at 1 for
 * each call, so joining two exchanges into one conversation would give duplicate ids.
 */
const COMPLETED = exchange(
  BUG_LABEL,
  'I added the label **Bug** in red.\n\nIt is in the "#" menu now, and shows as a red circle on sessions.',
);
/**
 * Index 1 is the assistant, so `msg-2` gets `isIntermediate: true` and the user's `msg-1` gets
 * false. The map makes copies and leaves the objects from exchange untouched.
 */
const THINKING = exchange(BLOCKED_STATUS, 'Adding the "Blocked" status.').map((message) => ({
  ...message,
  isIntermediate: message.role === 'assistant',
}));

/**
 * `triggerLabel` is taken out for the button, and the rest, `inlineExecution` and `example`, goes
 * on to EditPopover. The spread comes first there, so the fixed `trigger` and `context` win.
 */
function EditPopoverPreview({
  triggerLabel,
  ...props
}: {
  inlineExecution: boolean;
  example: string;
  triggerLabel: string;
}) {
  const trigger = (
    <Button variant="outline" size="sm">
      <Pencil />
      {triggerLabel}
    </Button>
  );
  return (
    <div className="flex flex-col items-center gap-3">
      <EditPopover {...props} trigger={trigger} context={CONTEXT} />
      <p className="text-faint text-sm">Click the button to open the popover</p>
    </div>
  );
}

/**
 * `log` takes the title first and gives back the function that takes the text. Being async, this
 * returns a promise although nothing is awaited.
 */
const send = async (text: string) => log('Send message:')(text);

function CompactChatPreview({
  messages,
  isProcessing,
  placeholder,
}: {
  messages: Message[];
  isProcessing: boolean;
  placeholder: string;
}) {
  // The session keeps its identity until the array or the flag changes, so a new placeholder does
  // not build another one. The comparison is by reference: an equal list in a new array does
  // rebuild it.
  const session = useMemo(() => sampleChat(messages, isProcessing), [messages, isProcessing]);
  return (
    <EditPanel contentHeight={CONTENT_HEIGHT} action={null}>
      <ChatDisplay compactMode session={session} placeholder={placeholder} onSendMessage={send} />
    </EditPanel>
  );
}

/**
 * `Completed (Short)` is empty because COMPLETED and `isProcessing: false` are already the base
 * values, while an empty chat has to give `messages: []` itself. The keys in `notes` repeat
 * control and variant names letter for letter, so rename both together.
 */
export const entries = [
  entry(EditPopoverPreview, {
    id: 'edit-popover',
    name: 'EditPopover',
    category: 'Edit Popover',
    description: 'The actual EditPopover component with trigger button',
    controls: {
      inlineExecution: true,
      example: { value: BUG_LABEL, placeholder: 'Enter example...' },
      triggerLabel: { value: 'Edit', placeholder: 'Button label...' },
    },
    variants: {
      'Inline Execution (Default)': { triggerLabel: 'Edit with AI' },
      'Legacy Mode': { inlineExecution: false, example: 'Update the status colors', triggerLabel: 'Quick Edit' },
      'Add Source': { example: 'Connect to my GitHub repo', triggerLabel: 'Add Source' },
      'Add Skill': { example: 'Review PRs following our code standards', triggerLabel: 'Add Skill' },
    },
    notes: {
      inlineExecution: 'Use inline execution mode (compact ChatDisplay)',
      example: 'Example text shown in placeholder',
      triggerLabel: 'Label for the trigger button',
      'Inline Execution (Default)': 'Uses compact ChatDisplay for inline agent execution',
      'Legacy Mode': 'Opens new window instead of inline execution',
      'Add Source': 'Styled for adding a new source',
      'Add Skill': 'Styled for adding a new skill',
    },
  }),
  entry(CompactChatPreview, {
    id: 'compact-chat-display',
    name: 'Compact ChatDisplay',
    category: 'Edit Popover',
    description: 'Full chat experience in compact mode for inline editing in popovers',
    controls: {
      isProcessing: false,
      placeholder: { value: "Describe what you'd like to change...", placeholder: 'Enter placeholder...' },
    },
    sample: { messages: COMPLETED },
    variants: {
      'Empty (Initial State)': {
        messages: [],
        placeholder: 'Describe what you\'d like to change, e.g., "Add a Blocked status"',
      },
      'User Message Sent': { messages: exchange(BLOCKED_STATUS), isProcessing: true },
      'Processing (Thinking)': { messages: THINKING, isProcessing: true },
      'Completed (Short)': {},
      'Conversation (Multi-turn)': {
        messages: exchange(
          'Add a "Blocked" status',
          'Gladly. Which color should it have?',
          'Make it orange',
          '**Blocked** is there now, in orange.',
        ),
      },
      'Error Response': {
        messages: exchange(
          'Add a label "bug"',
          'That failed: **the label id "bug" already exists**. Shall I call it "bug-report"?',
        ),
      },
      'Add Source Context': { messages: [], placeholder: 'What would you like to connect?' },
      'Add Skill Context': { messages: [], placeholder: 'What should I learn to do?' },
    },
    notes: {
      isProcessing: 'Whether the agent is currently processing',
      placeholder: 'Placeholder text for the input',
      'Empty (Initial State)': 'No messages yet, ready for user input',
      'User Message Sent': 'User just sent a message, waiting for response',
      'Processing (Thinking)': 'Agent is thinking with intermediate message',
      'Completed (Short)': 'Single turn completed successfully',
      'Conversation (Multi-turn)': 'Back-and-forth conversation with follow-ups',
      'Error Response': 'Agent encountered an issue and is asking for clarification',
      'Add Source Context': 'Using "add source" placeholder style',
      'Add Skill Context': 'Using "add skill" placeholder style',
    },
  }),
];
