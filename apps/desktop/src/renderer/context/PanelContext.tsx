import { createContext, useContext, type ReactNode } from 'react';

export interface PanelContextValue {
  isFocusedPanel: boolean;
  /** Absent for a page that is shown outside the panels. */
  route?: string;
  /** Of its heading, which also names the panel to whoever comes to it by a screen reader. */
  titleId?: string;
  leadingAction?: ReactNode;
  rightSidebarButton?: ReactNode;
}

export const PanelContext = createContext<PanelContextValue>({ isFocusedPanel: true });

/** What a page needs to know of the panel it is shown in. */
export const usePanel = (): PanelContextValue => useContext(PanelContext);
