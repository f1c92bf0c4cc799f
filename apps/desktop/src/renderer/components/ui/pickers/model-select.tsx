/*
 * Shows the chosen model on a button and opens a menu of all models, grouped by connection. The
 * same model id can occur in several groups, so the code first works out which groups count as
 * chosen. Those groups then decide the button's icon and name as well as the ticks in the menu.
 */
import { DropdownMenuLabel, PopupMenu, StyledDropdownMenuItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { Check } from 'lucide-react';
import { Fragment } from 'react';
import { useTranslation } from 'react-i18next';
import { resolveModelName, type ModelProviderGroup } from '../../../lib/providers/model-catalog.ts';
import { getProviderIcon } from '../../../lib/providers/provider-icons.ts';
import { ProviderIcon } from '../display/provider-icon.tsx';
import { SelectButton } from './select-button.tsx';

interface ModelSelectProps {
  value: string;
  /** With it, the model is marked under this connection only. */
  connectionSlug?: string;
  /**
   * The slug is that of the group clicked in, which tells apart two entries with the same id.
   */
  onChange: (id: string, connectionSlug: string | undefined) => void;
  groups: readonly ModelProviderGroup[];
  width?: number;
  size?: 'md' | 'sm';
}

/**
 * A provider without an icon of its own is looked up a second time, as a variant under 'pi'.
 */
const GroupIcon = ({ group: { provider } }: { group: ModelProviderGroup }) => (
  <ProviderIcon src={getProviderIcon(provider) ?? getProviderIcon('pi', null, provider)} />
);

export function ModelSelect({ value, connectionSlug, onChange, groups, width = 168, size }: ModelSelectProps) {
  const { t } = useTranslation();
  const serving = groups.filter(({ models }) => models.some(({ id }) => id === value));
  // The check for a slug comes first, since otherwise a missing one would equal that of a group
  // that has none.
  const pinned = serving.find((group) => connectionSlug && group.connectionSlug === connectionSlug);
  // If A and B both offer the model, slug B marks B alone. No slug, or one whose group lacks the
  // model, marks both.
  const marked = pinned ? [pinned] : serving;
  const name = resolveModelName(marked, value);
  return (
    <PopupMenu
      trigger={
        <SelectButton size={size} style={{ width }} aria-label={`${t('chat.model')}: ${name}`}>
          {marked[0] && <GroupIcon group={marked[0]} />}
          <span className="truncate">{name}</span>
        </SelectButton>
      }
      align="end"
      minWidth="min-w-45"
      className="max-h-[min(320px,var(--available-height))]"
    >
      {groups.map((group, index) => (
        <Fragment key={group.connectionSlug ?? index}>
          {index > 0 && <StyledDropdownMenuSeparator />}
          <DropdownMenuLabel>{group.label}</DropdownMenuLabel>
          {group.models.map(({ id, name }) => {
            // Compares group objects by identity, which works because the marked ones come
            // straight out of the same array.
            const isChosen = id === value && marked.includes(group);
            return (
              <StyledDropdownMenuItem
                key={id}
                role="menuitemradio"
                aria-checked={isChosen}
                onClick={() => onChange(id, group.connectionSlug)}
              >
                <GroupIcon group={group} />
                <span className="min-w-0 flex-1 truncate">{name}</span>
                {isChosen && <Check className="size-3.5 shrink-0" />}
              </StyledDropdownMenuItem>
            );
          })}
        </Fragment>
      ))}
    </PopupMenu>
  );
}
