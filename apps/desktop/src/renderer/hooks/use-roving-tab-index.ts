import { giveBackFocus, takeFocus } from '@velto/ui/focus';
import { useLayoutEffect, useReducer, useState, type KeyboardEvent } from 'react';
import { isTextField } from '../actions/keybinding-context.ts';

export interface RovingOptions<Item> {
  items: readonly Item[];
  getId: (item: Item, index: number) => string;
  orientation?: 'vertical' | 'horizontal' | 'both';
  wrap?: boolean;
  initialIndex?: number;
  enabled?: boolean;
  /** False leaves the focus where it is, as in a search field; the list is then drawn again for each step. */
  moveFocus?: boolean;
  onNavigate?: (item: Item, index: number) => void;
  onActivate?: (item: Item, index: number) => void;
  onDelete?: (item: Item, index: number) => void;
  onContextMenu?: (item: Item, index: number, element: HTMLElement) => void;
  /** Called for Shift with an arrow, instead of `onNavigate`. */
  onExtendSelection?: (toIndex: number) => void;
}

/** The handlers stay the same for an item, so that a memoised row isn't drawn again. */
interface ItemHandlers {
  ref: (element: HTMLElement | null) => void;
  onFocus: () => void;
}

interface RovingItemProps extends ItemHandlers {
  id: string;
  role: 'option';
  tabIndex: number;
  'aria-selected': boolean;
  onKeyDown: (event: KeyboardEvent) => void;
}

const VERTICAL = { ArrowUp: -1, ArrowDown: 1 };
const HORIZONTAL = { ArrowLeft: -1, ArrowRight: 1 };
const STEPS: Record<'vertical' | 'horizontal' | 'both', Record<string, number>> = {
  vertical: VERTICAL,
  horizontal: HORIZONTAL,
  both: { ...VERTICAL, ...HORIZONTAL },
};
/** A search field needs all other keys for its text. */
const KEYS_OF_A_FIELD = new Set(['ArrowUp', 'ArrowDown', 'Enter']);

const elementId = (id: string): string => `item-${id}`;

/** The active item of a list. It is no drawn state: an arrow key moves the tab stop on the elements themselves. */
class RovingList<Item> {
  #options: RovingOptions<Item>;
  #ids: string[] = [];
  #index: number;
  readonly #elements = new Map<string, HTMLElement>();
  readonly #handlers = new Map<string, ItemHandlers>();
  readonly #redraw: () => void;
  #hasLostFocusedItem = false;
  #hasNewItems = false;

  constructor(options: RovingOptions<Item>, redraw: () => void) {
    this.#options = options;
    this.#index = options.initialIndex ?? 0;
    this.#redraw = redraw;
  }

  get activeIndex(): number {
    return this.#index;
  }

  /** The active item stays it wherever it moves; when it goes, its neighbour takes over. */
  follow(options: RovingOptions<Item>): void {
    const { items, getId } = this.#options;
    this.#options = options;
    // A long list is drawn again for every arrow key and every streamed event.
    if (items === options.items && getId === options.getId && this.#ids.length === items.length) return;
    this.#hasNewItems = true;
    const activeId = this.#ids[this.#index];
    this.#ids = options.items.map(options.getId);
    const moved = activeId === undefined ? -1 : this.#ids.indexOf(activeId);
    if (this.#ids.length > 0) this.#index = moved >= 0 ? moved : this.#clamp(this.#index);
  }

  afterDrawing(): void {
    if (this.#hasNewItems)
      for (const id of this.#handlers.keys()) if (!this.#elements.has(id)) this.#handlers.delete(id);
    this.#hasNewItems = false;
    this.#placeTabStop();
    if (this.#hasLostFocusedItem && document.activeElement === document.body) {
      if (this.#ids.length > 0) this.focusActiveItem();
      else giveBackFocus('keyboard');
    }
    this.#hasLostFocusedItem = false;
  }

  readonly setActiveIndex = (index: number): void => {
    if (this.#clamp(index) === this.#index) return;
    this.#index = this.#clamp(index);
    this.#placeTabStop();
    if (this.#options.moveFocus === false) this.#redraw();
  };

  readonly focusActiveItem = (): void => takeFocus(this.#activeElement());

  readonly getItemProps = (item: Item, index: number): RovingItemProps => {
    const id = this.#options.getId(item, index);
    const isActive = index === this.#index;
    return {
      ...this.#handlersOf(id),
      id: elementId(id),
      role: 'option',
      tabIndex: isActive ? 0 : -1,
      'aria-selected': isActive,
      onKeyDown: this.#handleKey,
    };
  };

  readonly getContainerProps = () => {
    const id = this.#options.moveFocus === false ? this.#ids[this.#index] : undefined;
    return { role: 'listbox', 'aria-activedescendant': id && elementId(id), onKeyDown: this.#handleKey } as const;
  };

  #handlersOf(id: string): ItemHandlers {
    const handlers = this.#handlers.get(id) ?? {
      ref: (element) => {
        if (element) return void this.#elements.set(id, element);
        this.#hasLostFocusedItem ||= this.#elements.get(id) === document.activeElement;
        this.#elements.delete(id);
      },
      onFocus: () => this.setActiveIndex(this.#ids.indexOf(id)),
    };
    this.#handlers.set(id, handlers);
    return handlers;
  }

  #clamp(index: number): number {
    return Math.max(0, Math.min(index, this.#ids.length - 1));
  }

  #activeElement(): HTMLElement | undefined {
    return this.#elements.get(this.#ids[this.#index] ?? '');
  }

  #placeTabStop(): void {
    // The active item may be outside what a long list has drawn; Tab must reach the list all the same.
    const stop = this.#activeElement() ?? this.#elements.values().next().value;
    for (const element of this.#elements.values()) {
      const tabIndex = element === stop ? 0 : -1;
      if (element.tabIndex !== tabIndex) element.tabIndex = tabIndex;
    }
  }

  readonly #handleKey = (event: KeyboardEvent): void => {
    const { target, currentTarget, ctrlKey, metaKey, altKey } = event;
    if (this.#options.enabled === false || event.defaultPrevented || ctrlKey || metaKey || altKey) return;
    // React also hands up the keys of the menus and dialogs that a row has opened.
    if (!currentTarget.contains(target as Node) || event.nativeEvent.isComposing) return;
    const isOwnKey = isTextField(target) ? KEYS_OF_A_FIELD.has(event.key) : target === currentTarget;
    if (isOwnKey && (this.#move(event) || this.#command(event))) event.preventDefault();
  };

  #destination(key: string): number | undefined {
    const { orientation = 'vertical', wrap = true } = this.#options;
    const count = this.#ids.length;
    if (key === 'Home') return 0;
    if (key === 'End') return count - 1;
    const step = STEPS[orientation][key];
    if (!step) return undefined;
    return wrap ? (this.#index + step + count) % count : this.#clamp(this.#index + step);
  }

  #move({ key, shiftKey }: KeyboardEvent): boolean {
    const { items, moveFocus = true, onNavigate, onExtendSelection } = this.#options;
    const index = this.#destination(key);
    if (index === undefined || items.length === 0) return false;
    this.setActiveIndex(index);
    if (moveFocus) this.focusActiveItem();
    if (shiftKey && onExtendSelection) onExtendSelection(index);
    else onNavigate?.(items[index]!, index);
    return true;
  }

  #command({ key, shiftKey }: KeyboardEvent): boolean {
    const { items, onActivate, onDelete, onContextMenu } = this.#options;
    const item = items[this.#index];
    const element = this.#activeElement();
    if (item === undefined) return false;
    if (onActivate && (key === 'Enter' || key === ' ')) onActivate(item, this.#index);
    else if (onDelete && (key === 'Delete' || key === 'Backspace')) onDelete(item, this.#index);
    else if (onContextMenu && element && (key === 'ContextMenu' || (shiftKey && key === 'F10')))
      onContextMenu(item, this.#index, element);
    else return false;
    return true;
  }
}

type RovingTabIndex<Item> = Pick<
  RovingList<Item>,
  'activeIndex' | 'setActiveIndex' | 'focusActiveItem' | 'getItemProps' | 'getContainerProps'
>;

/**
 * Arrow keys for a list with one tab stop. Answers the same object each time, whose `activeIndex` is always current.
 */
export function useRovingTabIndex<Item>(options: RovingOptions<Item>): RovingTabIndex<Item> {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const [list] = useState(() => new RovingList(options, redraw));
  list.follow(options);
  useLayoutEffect(() => list.afterDrawing());
  return list;
}
