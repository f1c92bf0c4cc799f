/*
 * Draws the model picker as a popup menu above its trigger, with submenus for connections and
 * thinking levels. `ModelMenu` keeps only whether the menu is open; the mode, the rows and the
 * groups come from one `useModelPicker` result. A chosen model goes back through its row's own
 * `pick`, a thinking level through the callback in the props.
 */
import { THINKING_LEVELS } from '@velto/shared/config/models/thinking';
import {
  DropdownMenuGroup,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  MenuChoices,
  DropdownMenuSub,
  PopupMenu,
  StyledDropdownMenuRadioItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ConnectionIcon } from '../../ui/display/connection-icon.tsx';
import type { ModelProps } from '../composer/composer-props.ts';
import { ChoiceText, ConnectionUnavailable, ModelLogo, ModelTrigger, VisionMenuItem } from './picker-parts.tsx';
import { useModelPicker, type ModelPicker, type ModelRow } from './use-model-picker.ts';

/**
 * The radio group knows only ids, so a picked value is looked up in `rows` again to reach that
 * row's `pick`. Ids must therefore be unique within one list, or the first match would be called.
 * If no row is current, the group's value is `null` and nothing is marked.
 */
function ModelRows({ rows }: { rows: ModelRow[] }) {
  return (
    <DropdownMenuRadioGroup
      value={rows.find(({ isCurrent }) => isCurrent)?.id ?? null}
      onValueChange={(picked) => rows.find(({ id }) => id === picked)?.pick?.()}
    >
      {rows.map(({ id, label, description, provider, vision, pick }) => (
        <div key={id} className="grid grid-cols-[minmax(0,1fr)_auto] items-center">
          <StyledDropdownMenuRadioItem
            value={id}
            description={description}
            disabled={!pick}
            icon={
              <span className="flex h-5 items-center empty:hidden">
                <ModelLogo provider={provider} />
              </span>
            }
          >
            {label}
          </StyledDropdownMenuRadioItem>
          {vision && <VisionMenuItem {...vision} />}
        </div>
      ))}
    </DropdownMenuRadioGroup>
  );
}

function ConnectionSwitcher({ picker }: { picker: ModelPicker }) {
  const { t } = useTranslation();
  // The current connection is recognised by identity, not by slug. `|| undefined` drops the
  // `aria-current` attribute from the others, since React would write a plain `false` out as
  // "false". A connection that is not authenticated keeps its place in the group, but its submenu
  // is disabled and its description gives the reason.
  return picker.groups.map(([name, connections]) => (
    <DropdownMenuGroup key={name}>
      <DropdownMenuLabel>{name}</DropdownMenuLabel>
      {connections.map((connection) => (
        <DropdownMenuSub key={connection.slug}>
          <StyledDropdownMenuSubTrigger
            disabled={!connection.isAuthenticated}
            aria-current={connection === picker.connection || undefined}
          >
            <ConnectionIcon size={14} connection={connection} />
            <ChoiceText
              label={connection.name}
              description={!connection.isAuthenticated && t('settings.ai.notAuthenticated')}
              isCurrent={connection === picker.connection}
            />
          </StyledDropdownMenuSubTrigger>
          <StyledDropdownMenuSubContent>
            <ModelRows rows={picker.rowsOf(connection)} />
          </StyledDropdownMenuSubContent>
        </DropdownMenuSub>
      ))}
    </DropdownMenuGroup>
  ));
}

/**
 * The trigger shows the current level next to the title, so it can be read without opening the
 * submenu. `disabled` blocks the whole submenu, not single levels.
 */
function ThinkingMenu({
  thinkingLevel = 'medium',
  onThinkingLevelChange,
  disabled,
}: ModelProps & { disabled: boolean }) {
  const { t } = useTranslation();
  // A level that is not in the list gives `undefined`, and the trigger then shows the title alone.
  const current = THINKING_LEVELS.find(({ id }) => id === thinkingLevel);
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger disabled={disabled}>
        <span className="flex-1">{t('thinking.title')}</span>
        <span className="text-faint">{current && t(current.nameKey)}</span>
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent>
        <MenuChoices
          value={thinkingLevel}
          choices={THINKING_LEVELS.map(({ id, nameKey, descriptionKey }) => ({
            value: id,
            label: t(nameKey),
            description: t(descriptionKey),
          }))}
          onChange={(level) => onThinkingLevelChange?.(level)}
        />
      </StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

export function ModelMenu(props: ModelProps) {
  // The open state is controlled so that `onLeave` of the unavailable notice can close the menu.
  const [open, setOpen] = useState(false);
  // Modes other than "unavailable" and "switcher" share the plain list of `picker.rows`. The
  // thinking part depends on the callback being passed, while `canThink` only disables it.
  const picker = useModelPicker(props);
  return (
    <PopupMenu
      open={open}
      onOpenChange={setOpen}
      trigger={<ModelTrigger picker={picker} />}
      side="top"
      align="end"
      sideOffset={8}
      minWidth="min-w-64"
    >
      {picker.mode === 'unavailable' ? (
        <ConnectionUnavailable onLeave={() => setOpen(false)} />
      ) : (
        <>
          {picker.mode === 'switcher' ? <ConnectionSwitcher picker={picker} /> : <ModelRows rows={picker.rows} />}
          {props.onThinkingLevelChange && <StyledDropdownMenuSeparator />}
          {props.onThinkingLevelChange && <ThinkingMenu {...props} disabled={!picker.canThink} />}
        </>
      )}
    </PopupMenu>
  );
}
