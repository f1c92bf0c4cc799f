/*
 * Lists the other cards in a submenu and toggles the link from this card to the chosen one. Both
 * the cards and the edges are read once per render without subscribing, so the ticks are those of
 * the latest render.
 */
import { PopupSubmenu, StyledDropdownMenuCheckboxItem as Item } from '@velto/ui';
import { Spline } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useAirActions } from '../air-context.ts';
import { blockIdsOf, type Card } from '../plane/cards.ts';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { usePlaneState } from '../plane/plane-state.ts';
import { nameOf } from './node-input.ts';

/** The way to every other node by its name, also for who can't drag a line there. The ticked ones get the answer now. */
export function ConnectMenu({ card }: { card: Card }) {
  const { t } = useTranslation();
  const air = useAirActions();
  const plane = usePlaneCommands();
  const { store, cards } = usePlaneState();
  const targets = store.get(cards).filter(({ id, folder }) => id !== card.id && !folder);
  if (targets.length === 0) return null;
  const { edges } = air.getState().canvas;
  // Direction counts: an edge from the target back to this card does not tick it. Cards hold
  // several blocks, so with a1 and a2 here and b1 there, the edges a1 to b1 and a2 to b1 are both
  // returned.
  const linksTo = (target: Card) => {
    const [from, to] = [card, target].map((end) => blockIdsOf([end]));
    return edges.filter((edge) => from!.includes(edge.from) && to!.includes(edge.to));
  };
  return (
    <PopupSubmenu icon={<Spline />} label={t('air.node.connectTo')} minWidth="min-w-56 max-w-80">
      {targets
        .toSorted((a, b) => nameOf(a).localeCompare(nameOf(b)))
        .map((target) => {
          const links = linksTo(target);
          // Unticking removes every edge found, not just one, or the item would stay ticked. They
          // go within one step because there may be several.
          const toggle = () =>
            links.length > 0 ? air.asOneStep(() => links.forEach(air.disconnect)) : plane.connectCards(card, target);
          return (
            <Item key={target.id} closeOnClick checked={links.length > 0} onCheckedChange={toggle}>
              {nameOf(target)}
            </Item>
          );
        })}
    </PopupSubmenu>
  );
}
