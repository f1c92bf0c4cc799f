/*
 * Draws a menu with two choices, the model of a connection and the thinking level, and passes each
 * pick to its callback without keeping state of its own. The models come from the connection or,
 * if it lists none, from a built-in list. What the button shows and what is marked in the list
 * come from the same current id, so both follow the props after a pick.
 */
import { ANTHROPIC_MODELS } from '@velto/shared/config/models';
import type { ConnectionModel, LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import { THINKING_LEVELS, type ThinkingLevel } from '@velto/shared/config/thinking';
import {
  DropdownMenu,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuRadioItem,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import { useTranslation } from 'react-i18next';

const idOf = (model: ConnectionModel): string => (typeof model === 'string' ? model : model.id);
/**
 * The prefix is cut for display only, so pi/large reads as large while its id stays whole for the
 * callback. An object with an empty name falls back to its id in the same way.
 */
const nameOf = (model: ConnectionModel): string =>
  typeof model === 'string' ? model.replace(/^pi\//, '') : model.name || model.id.replace(/^pi\//, '');

interface ModelMenuProps {
  connection?: LlmConnectionWithStatus;
  currentModel?: string;
  onModelChange: (model: string, connectionSlug: string) => void;
  thinkingLevel: ThinkingLevel;
  onThinkingLevelChange: (level: ThinkingLevel) => void;
}

export function ModelMenu({
  connection,
  currentModel,
  onModelChange,
  thinkingLevel,
  onThinkingLevelChange,
}: ModelMenuProps) {
  const { t } = useTranslation();
  if (!connection) return null;
  const models: ConnectionModel[] = connection.models?.length ? connection.models : [...ANTHROPIC_MODELS];
  // The chosen model goes first, then the connection's default, then the first in the list; the
  // empty string only keeps idOf from getting undefined.
  const current = currentModel ?? connection.defaultModel ?? idOf(models[0] ?? '');
  // A model that is not in the list is still named on the button, by its id, though no item is
  // then marked.
  const shown = models.find((model) => idOf(model) === current) ?? current;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>
        <button
          type="button"
          aria-label={`${t('chat.model')}: ${nameOf(shown)}`}
          className="text-faint hover:bg-fill-2 hover:text-foreground data-[popup-open]:bg-fill-2 flex h-7 min-w-0 items-center gap-1 rounded-md px-2"
        >
          <span className="truncate">{nameOf(shown)}</span>
          <ChevronDown className="size-3 shrink-0 opacity-60" />
        </button>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent side="top" align="end" sideOffset={8} minWidth="min-w-64">
        <DropdownMenuLabel>{connection.name}</DropdownMenuLabel>
        <DropdownMenuRadioGroup value={current} onValueChange={(id) => onModelChange(id as string, connection.slug)}>
          {models.map((model) => (
            <StyledDropdownMenuRadioItem key={idOf(model)} value={idOf(model)}>
              {nameOf(model)}
            </StyledDropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <StyledDropdownMenuSeparator />
        <DropdownMenuLabel>{t('thinking.title')}</DropdownMenuLabel>
        <DropdownMenuRadioGroup
          value={thinkingLevel}
          onValueChange={(level) => onThinkingLevelChange(level as ThinkingLevel)}
        >
          {THINKING_LEVELS.map(({ id, nameKey, descriptionKey }) => (
            <StyledDropdownMenuRadioItem key={id} value={id} description={t(descriptionKey)}>
              {t(nameKey)}
            </StyledDropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
