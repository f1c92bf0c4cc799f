/*
 * Offers the context menu of the plane: a card's own items and its removal, or, on the ground and
 * on folders, creating, showing all, undo and redo. `PlaneMenu` notes where the menu was asked for
 * during the capture phase, before `ContextMenu` gets the event, and `Items` builds the entries
 * from that note. Text fields, selected text and anything drawn outside the plane get the text
 * menu instead.
 */
import { StyledDropdownMenuItem as Item, StyledDropdownMenuSeparator, type TriggerElement } from '@velto/ui';
import { useReactFlow } from '@xyflow/react';
import { Maximize, MessageSquarePlus, Redo2, SquarePlus, Trash2, Undo2 } from 'lucide-react';
import { useState, type MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { isTextField } from '../../../actions/keybinding-context.ts';
import { ContextMenu } from '../../ui/context-menu.tsx';
import { openTextMenu } from '../../ui/text-menu.tsx';
import { useAir } from '../air-context.ts';
import { NodeMenuItems } from '../node/NodeControls.tsx';
import type { Point } from '../use-air-canvas.ts';
import { usePlaneCommands } from './plane-commands.ts';
import { usePlaneState } from './plane-state.ts';
import { planeElement } from './plane-view.ts';

function Items({ point, cardId }: { point: Point; cardId?: string }) {
  const { t } = useTranslation();
  const plane = usePlaneCommands();
  const air = useAir();
  // Looked up by id at each render, so an id that no longer leads to a card gives the ground's
  // menu.
  const card = plane.cardOf(cardId);
  if (card && !card.folder) {
    return (
      <>
        <NodeMenuItems card={card} />
        <StyledDropdownMenuSeparator />
        <Item variant="destructive" onClick={() => plane.askAndBin([card])}>
          <Trash2 />
          {t('air.node.bin')}
        </Item>
      </>
    );
  }
  // `point` is in the plane's coordinates, so what is created belongs to the spot that was
  // pressed, whatever the zoom.
  return (
    <>
      <Item onClick={() => plane.createAt(point, 'chat')}>
        <MessageSquarePlus />
        {t('menu.newChat')}
      </Item>
      <Item onClick={() => plane.createAt(point, 'block')}>
        <SquarePlus />
        {t('air.block')}
      </Item>
      <StyledDropdownMenuSeparator />
      <Item onClick={plane.showAll}>
        <Maximize />
        {t('air.showAll')}
      </Item>
      <Item disabled={!air.canUndo} onClick={air.undo}>
        <Undo2 />
        {t('menu.undo')}
      </Item>
      <Item disabled={!air.canRedo} onClick={air.redo}>
        <Redo2 />
        {t('menu.redo')}
      </Item>
    </>
  );
}

/** The menu of the ground, or of the card under the pointer. */
export function PlaneMenu({ children }: { children: TriggerElement }) {
  const flow = useReactFlow();
  const { store, selectedCards } = usePlaneState();
  const [place, setPlace] = useState<{ point: Point; cardId?: string }>({ point: { x: 0, y: 0 } });
  const note = (event: MouseEvent) => {
    const target = event.target as Element;
    // Text keeps the menu that copies and pastes. Dialogs and menus of the canvas lie elsewhere on the page.
    const isElsewhere = !event.currentTarget.contains(target);
    // React also passes on events from portals, which are children in the component tree but not
    // in the page; `contains` tells them apart.
    if (isElsewhere || isTextField(target) || String(getSelection() ?? '') !== '') {
      // Stopping it in the capture phase keeps it from the `ContextMenu` below, or two menus would
      // open.
      event.stopPropagation();
      return openTextMenu(event.nativeEvent);
    }
    // Undoes the pan and zoom: with the view shifted by 100 at zoom 0.5, a press 300 from the
    // plane's left edge is at x 400.
    const point = flow.screenToFlowPosition({ x: event.clientX, y: event.clientY });
    const pressed = target.closest<HTMLElement>('[data-drag-id]')?.dataset.dragId;
    // The key's menu comes to what has the focus, which never is a card.
    const isByKey = target === planeElement();
    // By key, the card selected last is meant; with none selected, the id is undefined and the
    // ground's menu comes up.
    return setPlace({ point, cardId: isByKey ? store.get(selectedCards).at(-1)?.id : pressed });
  };
  // `contents` gives the wrapper no box of its own, so it catches events without touching the
  // layout.
  return (
    <div className="contents" onContextMenuCapture={note}>
      <ContextMenu menu={<Items {...place} />}>{children}</ContextMenu>
    </div>
  );
}
