/** What menus, popovers and dialogs share: a solid plane held by a hairline. */
export const FLOATING_SURFACE = 'bg-popover text-foreground rounded-lg shadow-lg ring-1 ring-line-strong outline-none';

/** One layer for all that floats. Popups enter the page as they open, so the newest lies on top. */
export const POPUP_LAYER = 'z-[400] outline-none';
