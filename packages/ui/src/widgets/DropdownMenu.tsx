/*
 * Dresses the parts of the library's menu in the look of the app and adds what it lacks: a key for
 * a single item, and a start at the chosen item when a menu is opened by keys. Both hang on the
 * popup in `StyledDropdownMenuContent`, so submenus have them too. Most callers can take
 * `PopupMenu`, `PopupSubmenu` and `MenuChoices`, which put the smaller parts together; the open
 * state stays with the library unless `open` is given.
 */
import { Menu } from '@base-ui/react/menu';
import { Check, ChevronRight } from 'lucide-react';
import type { ComponentProps, FocusEvent, ReactNode } from 'react';
import { cn } from '../cn.ts';
import { giveBackFocus, takeFocus } from '../focus.ts';
import { pressItemShortcut } from './menu-shortcuts.ts';
import { menuItemClass, MENU_LABEL, MENU_SEPARATOR, MENU_SURFACE } from './menu-style.ts';
import type { Align, PartProps, Side, TriggerElement } from './part-props.ts';
import { POPUP_LAYER } from './surface.ts';

export const DropdownMenu = Menu.Root;
export const DropdownMenuSub = Menu.SubmenuRoot;
export const DropdownMenuRadioGroup = Menu.RadioGroup;
export const DropdownMenuGroup = Menu.Group;

/** The child is the button itself; it carries `data-popup-open` while the menu is open. */
export function DropdownMenuTrigger({ children }: { children: TriggerElement }) {
  return <Menu.Trigger render={children} />;
}

/**
 * A choice is marked either by the tick of a radio item or by `aria-current` on a plain one.
 * Checkboxes are left out, as several can be ticked at once.
 */
const CHOSEN = '[role=menuitemradio][aria-checked=true], [role=menuitem][aria-current]';

/**
 * Whoever opens a menu of choices by keys is at the one that holds. In others a choice can stand behind what would be
 * passed over.
 */
function beginAtChosen({ target, currentTarget, relatedTarget }: FocusEvent<HTMLElement>): void {
  // The start of the role is enough, so radio and checkbox items count as a first item as well.
  const first = currentTarget.querySelector('[role^=menuitem]');
  const chosen = currentTarget.querySelector<HTMLElement>(CHOSEN);
  // Focus comes from the popup itself or from outside it, also when nothing had it before. Between
  // two items it is only a move, which must not be sent back to the chosen one.
  const isOpened = relatedTarget === currentTarget || !currentTarget.contains(relatedTarget);
  // Not the pointer, which means the item below it.
  const isByKeys = target.matches(':focus-visible');
  // Only a start at the first item is moved on, so a menu opened at its last item stays there. The
  // roles must be equal: with a plain item on top and the ticked radio item further down, focus
  // stays on top, or the plain item would be passed over.
  if (isOpened && isByKeys && target === first && chosen?.role === first.role) takeFocus(chosen);
}

interface ContentProps extends PartProps<typeof Menu.Popup> {
  children: ReactNode;
  minWidth?: string;
  align?: Align;
  side?: Side;
  sideOffset?: number;
  /** At the lower edge of a narrow window, where a thumb reaches it. */
  isSheetWhenNarrow?: boolean;
}

export function StyledDropdownMenuContent({
  children,
  minWidth = 'min-w-40',
  align = 'start',
  side = 'bottom',
  sideOffset = 4,
  isSheetWhenNarrow,
  className,
  ...props
}: ContentProps) {
  // The passed props come last: an `onFocus` or `onKeyDownCapture` among them takes the place of
  // the handler here instead of running beside it.
  return (
    <Menu.Portal data-menu-sheet={isSheetWhenNarrow}>
      <Menu.Positioner align={align} side={side} sideOffset={sideOffset} collisionPadding={8} className={POPUP_LAYER}>
        <Menu.Popup
          data-slot="dropdown-menu-content"
          className={cn(MENU_SURFACE, minWidth, className)}
          finalFocus={giveBackFocus}
          onKeyDownCapture={pressItemShortcut}
          onFocus={beginAtChosen}
          {...props}
        >
          {children}
        </Menu.Popup>
      </Menu.Positioner>
    </Menu.Portal>
  );
}

/** `onSelect` would compile and never fire: it is the page's event for selected text. */
interface MenuItemProps extends Omit<PartProps<typeof Menu.Item>, 'onSelect'> {
  /**
   * Chooses the colours only; it asks for no confirmation.
   */
  variant?: 'default' | 'destructive';
  /** Lines the text up with items that have an icon. */
  inset?: boolean;
  /** One key that runs the item while its menu is open. */
  shortcut?: string;
}

/**
 * The key is told to screen readers and drawn at the right end, but nothing here listens for it.
 * That is left to the key handler of the popup around it.
 */
export function StyledDropdownMenuItem({ variant, inset, shortcut, className, children, ...props }: MenuItemProps) {
  return (
    <Menu.Item
      aria-keyshortcuts={shortcut}
      className={cn(menuItemClass(variant), inset && 'pl-7.5', className)}
      {...props}
    >
      {children}
      {shortcut && <DropdownMenuShortcut>{shortcut}</DropdownMenuShortcut>}
    </Menu.Item>
  );
}

const ItemCheck = () => <Check className="size-3.5" />;

interface RadioItemProps extends Pick<ComponentProps<typeof Menu.RadioItem>, 'onFocus'> {
  value: unknown;
  children: ReactNode;
  description?: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
}

/**
 * `closeOnClick` is needed because the library leaves a menu open after a radio item is clicked.
 * The column at the end keeps its width without a tick, so the text doesn't move when the choice
 * does. With a description the row aligns to its top, which keeps the tick beside the first line.
 */
export function StyledDropdownMenuRadioItem({ children, description, icon, ...props }: RadioItemProps) {
  return (
    <Menu.RadioItem {...props} closeOnClick className={cn(menuItemClass(), description && 'items-start py-1.5')}>
      {icon}
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="truncate">{children}</span>
        {description && <span className="text-faint max-w-64 text-sm text-pretty">{description}</span>}
      </span>
      <span className="flex h-5 w-4 shrink-0 items-center justify-end">
        <Menu.RadioItemIndicator>
          <ItemCheck />
        </Menu.RadioItemIndicator>
      </span>
    </Menu.RadioItem>
  );
}

/**
 * `label` takes the place of the children, so that choices can be written as plain data.
 */
export interface MenuChoice<Value> extends Omit<RadioItemProps, 'children'> {
  value: Value;
  label: ReactNode;
}

interface MenuChoicesProps<Value> {
  value: Value | null | undefined;
  choices: readonly MenuChoice<Value>[];
  onChange: (value: Value) => void;
}

/** Items of which one at most has the tick. */
export function MenuChoices<Value extends string | number>({ value, choices, onChange }: MenuChoicesProps<Value>) {
  // `null` means that nothing is chosen yet. With `undefined` the group would keep a choice of its
  // own and no longer follow the caller. The value is also the key of its row, so no two choices
  // may share one.
  return (
    <DropdownMenuRadioGroup value={value ?? null} onValueChange={(chosen: Value) => onChange(chosen)}>
      {choices.map(({ label, ...choice }) => (
        <StyledDropdownMenuRadioItem key={choice.value} {...choice}>
          {label}
        </StyledDropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  );
}

/**
 * Unlike a radio item it doesn't ask to be closed on a click, so several boxes can be ticked in
 * one go.
 */
export function StyledDropdownMenuCheckboxItem({ children, ...props }: ComponentProps<typeof Menu.CheckboxItem>) {
  return (
    <Menu.CheckboxItem className={menuItemClass()} {...props}>
      <span className="min-w-0 flex-1 truncate">{children}</span>
      <span className="flex w-4 shrink-0 justify-end">
        <Menu.CheckboxItemIndicator>
          <ItemCheck />
        </Menu.CheckboxItemIndicator>
      </span>
    </Menu.CheckboxItem>
  );
}

export const StyledDropdownMenuSeparator = () => <Menu.Separator className={MENU_SEPARATOR} />;

/**
 * A plain element rather than the library's group label, which has to stand inside a group. It
 * therefore names no group for screen readers.
 */
export function DropdownMenuLabel({ children }: { children: ReactNode }) {
  return <div className={MENU_LABEL}>{children}</div>;
}

export function DropdownMenuShortcut({ children }: { children: ReactNode }) {
  return <span className="text-faint ml-auto pl-6 text-sm">{children}</span>;
}

export function StyledDropdownMenuSubTrigger({ className, children, ...props }: PartProps<typeof Menu.SubmenuTrigger>) {
  return (
    <Menu.SubmenuTrigger className={cn(menuItemClass(), className)} {...props}>
      {children}
      <ChevronRight className="text-faint ml-auto size-3.5" />
    </Menu.SubmenuTrigger>
  );
}

/**
 * The same popup as that of the menu, beside its row. The negative offset lets it overlap the
 * parent menu by 4 pixels.
 */
export function StyledDropdownMenuSubContent({
  children,
  minWidth = 'min-w-36',
}: Pick<ContentProps, 'children' | 'minWidth'>) {
  return (
    <StyledDropdownMenuContent minWidth={minWidth} side="right" align="start" sideOffset={-4}>
      {children}
    </StyledDropdownMenuContent>
  );
}

/**
 * What belongs to the state of the menu. `PopupMenu` sends these to the root and all other props
 * to the content, so a further prop of the root has to be added here and there.
 */
type RootProps = Pick<ComponentProps<typeof Menu.Root>, 'open' | 'onOpenChange' | 'onOpenChangeComplete' | 'modal'>;

/** A menu together with the button that opens it. */
export function PopupMenu({
  trigger,
  open,
  onOpenChange,
  onOpenChangeComplete,
  modal,
  ...content
}: RootProps & ContentProps & { trigger: TriggerElement }) {
  return (
    <DropdownMenu {...{ open, onOpenChange, onOpenChangeComplete, modal }}>
      <DropdownMenuTrigger>{trigger}</DropdownMenuTrigger>
      <StyledDropdownMenuContent {...content} />
    </DropdownMenu>
  );
}

interface PopupSubmenuProps extends Pick<ComponentProps<typeof Menu.SubmenuRoot>, 'onOpenChange'> {
  icon?: ReactNode;
  label: ReactNode;
  minWidth?: string;
  children: ReactNode;
}

/**
 * The icon and label make the row in the parent menu; the children and width go to the popup it
 * opens.
 */
export function PopupSubmenu({ icon, label, onOpenChange, ...content }: PopupSubmenuProps) {
  return (
    <DropdownMenuSub onOpenChange={onOpenChange}>
      <StyledDropdownMenuSubTrigger>
        {icon}
        {label}
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent {...content} />
    </DropdownMenuSub>
  );
}
