/*
 * Translates between the plane's state and React Flow. On the way out, cards and their boxes
 * become nodes, and links become edges, each passing through a cache so that unchanged elements
 * keep their identity. On the way back, the library's changes are written to the selection, live
 * and height atoms, from which the boxes and then the nodes are derived again. Blocks with a new
 * height are finally offered to the view, which may move to uncover a request.
 */
import { Position, useViewportStore, type Edge, type Node, type NodeChangeset } from '@xyflow/react';
import { useCallback, useMemo, useState } from 'react';
import { leaveMessage } from '../../../lib/focus/interrupted-message.ts';
import { useAir } from '../air-context.ts';
import { linksOf, type Box, type Card, type Link } from './cards.ts';
import { zoomedBox } from './geometry.ts';
import { usePlaneCommands } from './plane-commands.ts';
import { usePlaneState, usePlaneValue, type PlaneState } from './plane-state.ts';

/**
 * The cache compares these fields with ===, so an object or array built anew on each pass would
 * defeat it.
 */
export type CardData = {
  card: Card;
  width: number;
  height: number;
  isZoomed: boolean;
  isEditing: boolean;
  isMatch: boolean;
  isDistant: boolean;
  arrivalIndex: number | undefined;
};
export type CardNode = Node<CardData, 'card'>;
export type LinkEdge = Edge<{ link: Link }, 'link'>;

/**
 * Checks only the keys of the first argument, so the order matters: extra fields in the second are
 * ignored.
 */
const hasSameFields = <T extends object>(a: T, b: T) =>
  (Object.keys(a) as (keyof T)[]).every((key) => a[key] === b[key]);

/** The library adds a thousand for a selected card. */
const LAYERS = { usual: 1, raised: 2, open: 2000, moving: 4000 };

/**
 * Spread into the node under the same names, which is what lets the cache compare it with a
 * finished node.
 */
interface Look {
  selected: boolean;
  zIndex: number;
}

/** With its size and ports told beforehand, a card that is out of view is never drawn. */
function nodeOf(data: CardData, { x, y }: Box, look: Look): CardNode {
  const { card, width, height } = data;
  // Ports sit halfway down the sides. A card of 340 by 260 has them at y 130, with x 0 on the left
  // and 339 on the right.
  const port = { y: height / 2, width: 1, height: 1 };
  return {
    id: card.id,
    type: 'card',
    data,
    position: { x, y },
    ...look,
    initialWidth: width,
    initialHeight: height,
    measured: { width, height },
    style: { width, height: 'auto' },
    handles: [
      { ...port, type: 'target', position: Position.Left, x: 0 },
      { ...port, type: 'source', position: Position.Right, x: width - 1 },
    ],
  };
}

/** Gives the known node again unless something in it has changed. */
function createNodeCache() {
  // Keyed by the card object, which cardsOf keeps for an unchanged card. A replaced card starts
  // afresh, and its old entry can be collected.
  const known = new WeakMap<Card, CardNode>();
  return (data: CardData, box: Box, look: Look): CardNode => {
    const old = known.get(data.card);
    // A card that was only moved or selected gets a new node but keeps its data object. The
    // position check below ignores the box's width and height, since data already covers them.
    const kept = old && hasSameFields(old.data, data) ? old.data : data;
    if (old?.data === kept && hasSameFields<Partial<CardNode>>(look, old) && hasSameFields(old.position, box))
      return old;
    const node = nodeOf(kept, box, look);
    known.set(data.card, node);
    return node;
  };
}

export function useFlowNodes(): CardNode[] {
  const { arriving } = useAir();
  const cards = usePlaneValue((state) => state.cards);
  const boxes = usePlaneValue((state) => state.boxes);
  const live = usePlaneValue((state) => state.live);
  const raised = usePlaneValue((state) => state.raised);
  const selection = usePlaneValue((state) => state.selection);
  const zoomedId = usePlaneValue((state) => state.zoomedId);
  const editingId = usePlaneValue((state) => state.editingId);
  const matches = usePlaneValue((state) => state.matches);
  const isDistant = usePlaneValue((state) => state.isDistant);
  const width = useViewportStore((view) => view.width);
  const height = useViewportStore((view) => view.height);
  // Made once for the mounted component. A new cache on each render would never find a known node.
  const [cachedNode] = useState(createNodeCache);
  return useMemo(
    () =>
      cards.flatMap((card) => {
        const stored = boxes.get(card.id);
        if (!stored) return [];
        const isZoomed = card.id === zoomedId;
        // At a width of 0 the free area would be -20 wide, and the chat's width negative, hence
        // the check. In a window of 1000 by 800, a chat of 1080 by 980 keeps its width, but its
        // height becomes 676 / 0.75, about 901.
        const box = isZoomed && width > 0 ? zoomedBox(stored, { width, height }) : stored;
        const data = {
          card,
          width: box.width,
          height: box.height,
          isZoomed,
          isEditing: card.id === editingId,
          isMatch: card.blocks.some(({ id }) => matches.has(id)),
          isDistant: isDistant && !isZoomed && card.id !== editingId && !card.folder,
          arrivalIndex: arriving[card.blocks[0]?.id ?? ''],
        };
        const isOpen = data.isZoomed || data.isEditing;
        // The first match wins, so a dragged card lies above an open one. The gaps leave room for
        // the thousand added on selection: a selected raised card reaches 1002, still below an
        // open one at 2000.
        const layer = live.has(card.id) ? 'moving' : isOpen ? 'open' : raised.has(card.id) ? 'raised' : 'usual';
        return [cachedNode(data, box, { selected: selection.has(card.id), zIndex: LAYERS[layer] })];
      }),
    [
      cards,
      boxes,
      live,
      raised,
      selection,
      zoomedId,
      editingId,
      matches,
      isDistant,
      arriving,
      width,
      height,
      cachedNode,
    ],
  );
}

function createEdgeCache() {
  // linksOf builds new link objects each time, so the stored edge is the key and the link's fields
  // are compared. Grouping a block changes the source or target card, and so makes a new element.
  const known = new WeakMap<Link['edge'], LinkEdge>();
  return (link: Link): LinkEdge => {
    const { edge, source, target } = link;
    const old = known.get(edge);
    if (old?.data && hasSameFields(old.data.link, link)) return old;
    const made: LinkEdge = {
      id: `${edge.from}->${edge.to}`,
      type: 'link',
      source,
      target,
      data: { link },
      // The library would read out two ids. A card's menu names what it is connected to.
      domAttributes: { 'aria-hidden': true },
    };
    known.set(edge, made);
    return made;
  };
}

/**
 * When distant, the list is empty and the library has no edge to draw. DistantLinks builds its
 * single path from the same linksOf.
 */
export function useFlowEdges(isDistant: boolean): LinkEdge[] {
  const { edges } = useAir().canvas;
  const cards = usePlaneValue((state) => state.cards);
  const [cachedEdge] = useState(createEdgeCache);
  return useMemo(() => (isDistant ? [] : linksOf(edges, cards).map(cachedEdge)), [edges, cards, isDistant, cachedEdge]);
}

/** Answers the blocks that have another height now. */
function takeChanges({ store, ...atoms }: PlaneState, changes: NodeChangeset<CardNode>): string[] {
  // Works on copies, because atoms notify by identity: changing the stored set in place would
  // redraw nothing. A batch of changes is gathered first and written once per atom.
  const selection = new Set(store.get(atoms.selection));
  const live = new Map(store.get(atoms.live));
  const heights = new Map(store.get(atoms.heights));
  // True only for a loose block, whose card shares its id. A chat's card has the id of its group
  // and a folder has no blocks, so measured heights never replace their stored ones.
  const isBlock = (id: string) => store.get(atoms.cards).some((card) => card.blocks[0]?.id === id && card.id === id);
  const grown: string[] = [];
  // An untouched atom keeps its old object. Writing back an equal copy would still make its
  // readers compute anew.
  const touched = new Set<'selection' | 'live' | 'heights'>();
  for (const change of changes) {
    if (change.type === 'select') {
      // Delete is then meant for the cards.
      if (change.selected) leaveMessage();
      selection[change.selected ? 'add' : 'delete'](change.id);
      touched.add('selection');
    } else if (change.type === 'position' && change.dragging) {
      live.set(change.id, { ...change.position });
      touched.add('live');
    } else if (change.type === 'dimensions' && change.dimensions && !change.resizing && isBlock(change.id)) {
      // A first measurement of exactly 260 also stops here, as the box already falls back to that
      // height.
      if (store.get(atoms.boxes).get(change.id)?.height === change.dimensions.height) continue;
      heights.set(change.id, change.dimensions.height);
      grown.push(change.id);
      touched.add('heights');
    }
  }
  if (touched.has('selection')) store.set(atoms.selection, selection);
  if (touched.has('live')) store.set(atoms.live, live);
  if (touched.has('heights')) store.set(atoms.heights, heights);
  return grown;
}

/**
 * Heights are stored before the view is asked to uncover anything. A block that shrank is passed
 * on too, but uncoverRequest moves only if a request is partly covered.
 */
export function useNodeChanges() {
  const state = usePlaneState();
  const plane = usePlaneCommands();
  return useCallback(
    (changes: NodeChangeset<CardNode>) => takeChanges(state, changes).forEach(plane.uncoverRequest),
    [state, plane],
  );
}
