import { breakEndlessWords } from '@velto/shared/utils/endless-words';
import { cn } from '@velto/ui';
import { Ellipsis } from 'lucide-react';
import { memo, type ComponentProps, type MouseEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { ContextMenu } from '../context-menu.tsx';

export interface EntityRowProps {
  icon?: ReactNode;
  title: ReactNode;
  titleClassName?: string;
  /** Chips after the title, which is cut before they are. */
  titleSuffix?: ReactNode;
  /** Gives way to the more button under the pointer. */
  titleTrailing?: ReactNode;
  subtitle?: ReactNode;
  badges?: ReactNode;
  trailing?: ReactNode;
  overlay?: ReactNode;
  children?: ReactNode;
  isSelected?: boolean;
  isInMultiSelect?: boolean;
  suppressSelectionBar?: boolean;
  showSeparator?: boolean;
  separatorClassName?: string;
  flush?: boolean;
  /** Also called for a click that comes without a press, as assistive programs send it. */
  onMouseDown?: (event: MouseEvent) => void;
  onClick?: () => void;
  /** For a row that can be dragged, which must not open when the drag begins. */
  activatesOnRelease?: boolean;
  /** The menu of a row that stands alone. Rows of a list share the list's `renderMenu`, and say `hasMenu`. */
  menuContent?: ReactNode;
  hasMenu?: boolean;
  hideMoreButton?: boolean;
  buttonProps?: Omit<ComponentProps<'div'>, 'ref'> & { ref?: (element: HTMLElement | null) => void };
  dataAttributes?: Record<`data-${string}`, string | undefined>;
  className?: string;
}

/** Opens the menu that a right click on the element would. */
export function openMenuAt(element: Element): void {
  const { left, bottom, width } = element.getBoundingClientRect();
  const at = { clientX: left + Math.min(width / 2, 40), clientY: bottom };
  element.dispatchEvent(new window.MouseEvent('contextmenu', { ...at, bubbles: true, cancelable: true }));
}

/** For a control inside a row: its press neither selects the row nor moves the focus. */
export function keepPress(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

const MoreButton = memo(function MoreButton() {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      tabIndex={-1}
      data-no-dnd="true"
      aria-haspopup="menu"
      aria-label={t('common.more')}
      className="text-muted hover:bg-fill-3 absolute top-1.5 right-1.5 hidden size-6 place-items-center rounded-sm group-hover/row:grid"
      onMouseDown={keepPress}
      onClick={({ currentTarget }) => openMenuAt(currentTarget)}
    >
      <Ellipsis className="size-4" />
    </button>
  );
});

function activationOf({ onMouseDown, onClick, activatesOnRelease }: EntityRowProps) {
  const waits = (event: MouseEvent) => activatesOnRelease && event.button === 0;
  // React also hands up the events of popups that the row has opened.
  const isOwn = ({ currentTarget, target }: MouseEvent) =>
    currentTarget.contains(target as Node) && !(target as Element).closest('[data-no-dnd]');
  return {
    onMouseDown: (event: MouseEvent) => {
      if (isOwn(event) && !waits(event)) onMouseDown?.(event);
    },
    onClick: (event: MouseEvent) => {
      if (!isOwn(event)) return;
      if (event.detail === 0 || waits(event)) onMouseDown?.(event);
      onClick?.();
    },
  };
}

/** No row is so wide that it shows more. */
const MOST_CHARACTERS = 1000;

/** The names of skills and sources come from files that others wrote. */
const drawable = (part: ReactNode): ReactNode =>
  typeof part === 'string' ? breakEndlessWords(part.slice(0, MOST_CHARACTERS)) : part;

function RowText(props: EntityRowProps & { showsMore: boolean }) {
  const { title, titleSuffix, titleTrailing, subtitle, badges, trailing, showsMore } = props;
  return (
    <div className="min-w-0 flex-1">
      <div className={cn('flex h-5 items-center gap-1.5', showsMore && !titleTrailing && 'pr-5')}>
        <span className={cn('truncate font-medium', props.titleClassName)}>{drawable(title)}</span>
        {titleSuffix && <span className="flex shrink-0 items-center gap-1">{titleSuffix}</span>}
        {titleTrailing && (
          <span
            className={cn(
              'text-faint tabular ml-auto min-w-6 shrink-0 text-right text-sm',
              showsMore && 'pointer-fine:group-hover/row:invisible',
            )}
          >
            {titleTrailing}
          </span>
        )}
      </div>
      {subtitle && <div className="text-faint truncate text-sm">{drawable(subtitle)}</div>}
      {(badges || trailing) && (
        <div className="text-faint flex h-[18px] items-center gap-1 text-sm">
          <div className="flex min-w-0 flex-1 items-center gap-1 overflow-hidden">{badges}</div>
          {trailing}
        </div>
      )}
    </div>
  );
}

/** The skeleton of a list's row. It is no button element, since it holds buttons. */
export function EntityRow(props: EntityRowProps) {
  const { icon, isSelected, isInMultiSelect, flush, menuContent } = props;
  const showsMore = (props.hasMenu ?? Boolean(menuContent)) && !props.hideMoreButton;
  const isMarked = isSelected || isInMultiSelect;
  const row = (
    <div
      {...props.dataAttributes}
      data-marked={isMarked || undefined}
      className={cn('relative', !flush && 'mx-2', props.className)}
    >
      {props.showSeparator && !isMarked && (
        <div
          data-row-separator
          className={cn(
            'bg-line absolute top-0 h-px',
            flush ? 'inset-x-0' : 'right-2 left-9',
            props.separatorClassName,
          )}
        />
      )}
      <div
        className={cn(
          'group/row relative',
          !flush && 'rounded-md',
          isSelected ? 'bg-fill-3' : 'hover:bg-fill-1',
          isInMultiSelect && 'bg-accent/12 hover:bg-accent/16',
        )}
      >
        {isMarked && !props.suppressSelectionBar && (
          <span className="bg-accent absolute inset-y-2.5 left-0 w-0.5 rounded-full" />
        )}
        <div
          {...props.buttonProps}
          {...activationOf(props)}
          className="entity-row-btn flex min-h-[54px] cursor-default items-center rounded-[inherit] px-2.5 py-2 outline-offset-[-2px] select-none max-md:min-h-[62px]"
        >
          <div className="flex min-w-0 flex-1 gap-2">
            {icon && <div className="flex h-5 shrink-0 items-center gap-1">{icon}</div>}
            <RowText {...props} showsMore={showsMore} />
          </div>
        </div>
        {showsMore && <MoreButton />}
        {props.overlay}
      </div>
      {props.children}
    </div>
  );
  return menuContent ? <ContextMenu menu={menuContent}>{row}</ContextMenu> : row;
}

function haveSameValues(a: object = {}, b: object = {}): boolean {
  const entries = Object.entries(a);
  return entries.length === Object.keys(b).length && entries.every(([key, value]) => Reflect.get(b, key) === value);
}

/** For `memo` around a row: `buttonProps` is a new record at each drawing of the list, with the same values. */
export function areRowPropsEqual<Props extends Pick<EntityRowProps, 'buttonProps'>>(a: Props, b: Props): boolean {
  return (
    haveSameValues(a.buttonProps, b.buttonProps) && haveSameValues({ ...a, buttonProps: 0 }, { ...b, buttonProps: 0 })
  );
}
