/*
 * Draws the pieces a model picker is put together from: a provider's logo, the text of a choice,
 * the image-support switch in two forms, the button that opens the picker, and a notice for a
 * connection that cannot be used. What they show comes in through props, in part shaped by
 * useModelPicker, and none of them keeps state of its own. Clicks go back through callbacks in
 * those props; the notice alone also writes an atom and navigates.
 */
import { cn, IconButton, StyledDropdownMenuItem } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { Check, ChevronDown, CircleAlert, Image, ImageOff } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { settingsFocusAtom } from '../../../atoms/overlays.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { getProviderIcon } from '../../../lib/providers/provider-icons.ts';
import { Button } from '../../ui/button.tsx';
import { ConnectionIcon } from '../../ui/display/connection-icon.tsx';
import { ProviderIcon } from '../../ui/display/provider-icon.tsx';
import type { ModelPicker, ModelRow } from './use-model-picker.ts';

export const ModelLogo = ({ provider }: { provider?: string }) => (
  <ProviderIcon src={provider ? getProviderIcon(provider) : null} />
);

interface ChoiceTextProps {
  label: string;
  description?: ReactNode;
  isCurrent?: boolean;
}

/**
 * Gives back a fragment, so the parent has to be a flex row: the text column then takes the free
 * width and the check mark keeps its size at the end.
 */
export function ChoiceText({ label, description, isCurrent }: ChoiceTextProps) {
  return (
    <>
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="truncate">{label}</span>
        {description && <span className="text-faint text-sm text-wrap">{description}</span>}
      </span>
      {isCurrent && <Check className="size-3.5 shrink-0" />}
    </>
  );
}

/**
 * A row without this switch has vision undefined, so a caller checks for it before rendering
 * either form below.
 */
type Vision = NonNullable<ModelRow['vision']>;

/** An item of its own, since the arrows of a menu reach nothing else. */
export function VisionMenuItem({ isOn, toggle }: Vision) {
  const { t } = useTranslation();
  // The item shows nothing but an icon, so this text is both its accessible name and its tooltip.
  // A click leaves the menu open, where the icon can be seen to change.
  const label = t(isOn ? 'chat.modelPicker.supportsImagesOn' : 'chat.modelPicker.supportsImagesOff');
  return (
    <StyledDropdownMenuItem aria-label={label} title={label} closeOnClick={false} onClick={toggle}>
      {isOn ? <Image className="text-foreground!" /> : <ImageOff />}
    </StyledDropdownMenuItem>
  );
}

/**
 * Holds no state: the icon changes when the parent passes a new isOn, not at the click itself.
 */
export function VisionToggle({ isOn, toggle }: Vision) {
  const { t } = useTranslation();
  return (
    <IconButton
      icon={isOn ? <Image /> : <ImageOff />}
      label={t(isOn ? 'chat.modelPicker.supportsImagesOn' : 'chat.modelPicker.supportsImagesOff')}
      className={cn(isOn && 'text-foreground')}
      onClick={toggle}
    />
  );
}

/**
 * The caller's props are spread first, so its handlers get through, while type, aria-label and
 * className are set here and replace whatever the caller gave for them.
 */
export function ModelTrigger({ picker, ...button }: { picker: ModelPicker } & ComponentProps<'button'>) {
  const { t } = useTranslation();
  // An unavailable connection swaps the model's name for a general word and the connection's icon
  // for a warning. The arrow is left out for 'locked-single' alone, where there is nothing to
  // choose.
  const isGone = picker.mode === 'unavailable';
  const name = isGone ? t('common.unavailable') : picker.name;
  return (
    <button
      {...button}
      type="button"
      aria-label={`${t('chat.model')}: ${name}`}
      className={cn(
        'hover:bg-fill-2 flex h-7 min-w-0 items-center gap-1.5 rounded-md px-2',
        isGone ? 'text-destructive-ink' : 'text-faint hover:text-foreground',
      )}
    >
      {isGone && <CircleAlert className="size-3.5 shrink-0" />}
      {!isGone && picker.showsIcon && picker.connection && <ConnectionIcon size={14} connection={picker.connection} />}
      <span className="truncate">{name}</span>
      {picker.mode !== 'locked-single' && <ChevronDown className="size-3 shrink-0 opacity-60 @max-md/toolbar:hidden" />}
    </button>
  );
}

export function ConnectionUnavailable({ onLeave }: { onLeave: () => void }) {
  const { t } = useTranslation();
  const landOn = useSetAtom(settingsFocusAtom);
  // The target is put into the atom before navigating, so it is already there when the settings
  // view renders.
  const openSettings = () => {
    onLeave();
    landOn('ai.connections');
    navigate(routes.view.settings('ai'));
  };
  return (
    <div className="flex max-w-72 flex-col items-start gap-1.5 p-3">
      <p className="text-destructive-ink font-medium">{t('chat.connectionUnavailable')}</p>
      <p className="text-muted">{t('chat.connectionUnavailableDescription')}</p>
      <Button size="sm" variant="outline" onClick={openSettings}>
        {t('chat.modelPicker.openAiSettings')}
      </Button>
    </div>
  );
}
