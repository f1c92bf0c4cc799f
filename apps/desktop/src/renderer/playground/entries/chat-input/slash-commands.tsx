/*
 * Registers a full-size demo of the slash command menu in three places: behind a button with a
 * filter, as a static list, and inside the real chat input. The first two share one list of active
 * ids, so a choice in either shows in both and in the row of buttons above them. The chat input
 * stands apart, with its own permission mode and model, and what is submitted there goes to the
 * log.
 */
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { cn, FLOATING_SURFACE, InlineCode } from '@velto/ui';
import { SquareSlash } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toggled } from '../../../lib/toggled.ts';
import { InputContainer } from '../../../components/chat-input/InputContainer.tsx';
import {
  compactCommand,
  modeCommands,
  type SlashCommand,
} from '../../../components/chat-input/menus/slash-commands.tsx';
import { SlashCommandMenu } from '../../../components/chat-input/standalone/SlashCommandMenu.tsx';
import { Button } from '../../../components/ui/button.tsx';
import { entry } from '../../registry/entry.ts';
import { SAMPLE_SESSION_ID } from '../../samples/composer.ts';
import { log } from '../log.ts';

const CAPTION = 'text-faint mb-2 text-sm';

/**
 * A press reports just the id; the owner of the list does the removing. The caller leaves the
 * whole row out when nothing is active, so an empty list needs no case here.
 */
const ActiveRow = ({ commands, onRemove }: { commands: SlashCommand[]; onRemove: (id: string) => void }) => (
  <div className="text-muted flex flex-wrap items-center gap-2 text-sm">
    Standalone menu active:
    {commands.map(({ id, icon, label }) => (
      <button
        key={id}
        type="button"
        className="flex items-center gap-1.5 rounded-md border border-current/30 bg-current/10 px-2 py-0.5 [&_svg]:size-3.5"
        onClick={() => onRemove(id)}
      >
        {icon}
        {label} ×
      </button>
    ))}
  </div>
);

/**
 * Feeds mode and model back into the input, which reports changes through callbacks. The state
 * sits apart from the demo's, so a mode picked in the standalone menus leaves this one alone.
 */
function Composer() {
  const [mode, setMode] = useState<PermissionMode>('ask');
  const [model, setModel] = useState('claude-sonnet-4-20250514');
  return (
    <footer className="mt-auto">
      <p className={CAPTION}>Real FreeFormInput (type / in the input)</p>
      <InputContainer
        sessionId={SAMPLE_SESSION_ID}
        placeholder="Type / to see commands..."
        permissionMode={mode}
        currentModel={model}
        onPermissionModeChange={setMode}
        onModelChange={setModel}
        onSubmit={log('Message submitted:')}
      />
    </footer>
  );
}

function SlashCommandDemo() {
  const { t } = useTranslation();
  const [activeCommands, setActive] = useState<string[]>([]);
  const [isOpen, setOpen] = useState(false);
  const commands = [...modeCommands(t), compactCommand(t)];
  // A choice from the static menu closes the button menu too, since both use this handler. Removal
  // through the row of active commands skips it and leaves the menu as it is.
  const onSelect = (id: string) => {
    setActive(toggled(activeCommands, id));
    setOpen(false);
  };
  const menu = { commands, activeCommands, onSelect };
  // Follows the order of `activeCommands`, not the menu's: `['b', 'a']` gives b before a. An id
  // without a command gives an empty array and drops out, so the row gets no undefined entry.
  const active = activeCommands.flatMap((id) => commands.filter((command) => command.id === id));
  return (
    <div className="flex size-full flex-col gap-4 p-5">
      <header>
        <h3 className="text-md font-semibold">Slash Command Menu Demo</h3>
        <p className="text-muted">
          Type <InlineCode>/</InlineCode> to trigger inline autocomplete in the real input component, or click the
          button to open the standalone menu. Active commands in the standalone menu show a checkmark.
        </p>
      </header>
      {active.length > 0 && <ActiveRow commands={active} onRemove={(id) => setActive(toggled(activeCommands, id))} />}
      <div className="grid grid-cols-2 gap-6">
        <section>
          <p className={CAPTION}>Button Menu (with filter input)</p>
          <Button variant="outline" size="sm" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            <SquareSlash />
            Commands
          </Button>
          {isOpen && (
            <SlashCommandMenu {...menu} showFilter className={cn(FLOATING_SURFACE, 'absolute z-10 mt-1 w-60')} />
          )}
        </section>
        <section>
          <p className={CAPTION}>Static Menu (no filter)</p>
          <SlashCommandMenu {...menu} className="ring-line-strong rounded-lg ring-1" />
        </section>
      </div>
      <Composer />
    </div>
  );
}

export const entries = [
  entry(SlashCommandDemo, {
    id: 'slash-command-demo',
    name: 'Slash Command Demo',
    category: 'Chat Inputs',
    layout: 'full',
    description: 'Interactive demo showing both button-triggered and inline slash command menus',
  }),
];
