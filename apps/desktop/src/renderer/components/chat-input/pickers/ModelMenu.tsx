/*
 * Offers the models of a chat's connections and, below them, the thinking levels in one dropdown.
 * The connection is resolved first, then the current model within it, and the button and the
 * marked item both follow from these. The menu keeps no choice itself: each pick goes to the
 * parent, and the mark moves when new props arrive. Models and thinking levels sit in separate
 * radio groups, so choosing in one leaves the other alone.
 */
import type { ConnectionModel } from '@velto/shared/config/llm-connections';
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
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { modelsOf } from '../../../lib/providers/model-catalog.ts';
import { effectiveConnection } from '../../../lib/sessions/session-connection.ts';

/**
 * A connection lists its models as plain ids or as objects, and both helpers accept either.
 */
const idOf = (model: ConnectionModel): string => (typeof model === 'string' ? model : model.id);
/**
 * The prefix is cut from ids at their start, never from a given name: 'pi/abc' shows as 'abc', and
 * so does an object with that id and an empty name.
 */
const nameOf = (model: ConnectionModel): string =>
  typeof model === 'string' ? model.replace(/^pi\//, '') : model.name || model.id.replace(/^pi\//, '');

interface ModelMenuProps {
  /** The chat's connection; the default one when absent. */
  connectionSlug?: string;
  currentModel?: string;
  /** A chat stays with its connection from its first message on. */
  isEmptySession: boolean;
  /**
   * The slug comes along because, in an empty chat, the model picked may belong to another
   * connection than the present one.
   */
  onModelChange: (model: string, connectionSlug: string) => void;
  thinkingLevel: ThinkingLevel;
  onThinkingLevelChange: (level: ThinkingLevel) => void;
}

export function ModelMenu(props: ModelMenuProps) {
  const { t } = useTranslation();
  const { llmConnections } = useAppShellContext();
  const { currentModel, isEmptySession, onModelChange, thinkingLevel, onThinkingLevelChange } = props;
  const connection = effectiveConnection(llmConnections, props.connectionSlug);
  // Stands after the hooks, which have to run in the same order at each render.
  if (!connection) return null;
  // A chat without a model of its own takes the connection's default, then the first model listed.
  // An empty list ends in an empty id instead of an error.
  const current = currentModel ?? connection.defaultModel ?? idOf(modelsOf(connection)[0] ?? '');
  // If the list lacks the current model, its id stands in, which nameOf can show as it is.
  const shown = modelsOf(connection).find((model) => idOf(model) === current) ?? current;
  // Each connection here becomes a radio group of its own. Those other than the chat's get null as
  // their value, so a model id that two connections share is marked once.
  const choices = isEmptySession ? llmConnections : [connection];
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>
        <button
          type="button"
          aria-label={`${t('chat.model')}: ${nameOf(shown)}`}
          className="text-faint hover:bg-fill-2 hover:text-foreground data-[popup-open]:bg-fill-2 flex h-7 min-w-0 items-center gap-1 rounded-md px-2"
        >
          <span className="truncate">{nameOf(shown)}</span>
          <ChevronDown className="size-3 shrink-0 opacity-60 @max-md/panel:hidden" />
        </button>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent side="top" align="end" sideOffset={8} minWidth="min-w-64">
        {choices.map((choice) => (
          <DropdownMenuRadioGroup
            key={choice.slug}
            value={choice === connection ? current : null}
            onValueChange={(id) => onModelChange(id as string, choice.slug)}
          >
            <DropdownMenuLabel>{choice.name}</DropdownMenuLabel>
            {modelsOf(choice).map((model) => (
              <StyledDropdownMenuRadioItem key={idOf(model)} value={idOf(model)}>
                {nameOf(model)}
              </StyledDropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        ))}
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
