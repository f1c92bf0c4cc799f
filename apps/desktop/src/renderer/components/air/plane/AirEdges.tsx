/*
 * Draws the connections between cards: the arrow head, a finished connection, and the line that
 * follows the pointer while one is being made. Both lines get their path from `route`, which takes
 * two end points and the vertical extent of what lies at each. The finished one finds the arrow
 * head by its id, so `ArrowDefinition` has to be on the same page.
 */
import { route } from '@velto/ui';
import { useReactFlow, type ConnectionLineComponentProps, type EdgeProps } from '@xyflow/react';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import { useAirActions } from '../air-context.ts';
import type { CardNode, LinkEdge } from './use-flow-elements.ts';

/** A port lies at the middle of its card's edge. */
const extentAround = (y: number, height = 0) => ({ top: y - height / 2, bottom: y + height / 2 });

export function ArrowDefinition() {
  return (
    <svg aria-hidden className="absolute size-0">
      <marker id="air-arrow" viewBox="0 0 8 8" refX="7" refY="4" markerWidth="6" markerHeight="6" orient="auto">
        <path d="M 0 0 L 8 4 L 0 8 z" className="fill-ghost" />
      </marker>
    </svg>
  );
}

/** One connection. A click removes it. */
export const AirEdge = memo(function AirEdge(props: EdgeProps<LinkEdge>) {
  const { source, target, sourceX, sourceY, targetX, targetY, data } = props;
  const { t } = useTranslation();
  const { disconnect } = useAirActions();
  const flow = useReactFlow<CardNode>();
  // Comes after the hooks, which must run in the same number on each render.
  if (!data) return null;
  // The library would start at the outer edge of the port, which reaches past its card.
  const from = flow.getNode(source);
  // Starts at the card's right edge: a card at x 100 with a width of 300 gives 400. Without the
  // node, the port's own x has to do.
  const path = route(
    { x: from ? from.position.x + from.data.width : sourceX, y: sourceY },
    { x: targetX, y: targetY },
    extentAround(sourceY, from?.data.height),
    extentAround(targetY, flow.getNode(target)?.data.height),
  );
  // The same path is drawn twice, once to be seen and once to take the click.
  return (
    <g className="air-edge" opacity={data.link.muted ? 0.3 : undefined}>
      <path className="air-edge-line" d={path} markerEnd="url(#air-arrow)" />
      <path className="air-edge-hit" d={path} onClick={() => disconnect(data.link.edge)} />
      <text x={(sourceX + targetX) / 2} y={(sourceY + targetY) / 2 - 8}>
        {t('air.edge.remove')}
      </text>
    </g>
  );
});

export function PendingEdge({ fromNode, fromX, fromY, toX, toY }: ConnectionLineComponentProps) {
  // The pointer's end has no card, so its extent shrinks to the single height `toY`.
  const fromBox = extentAround(fromY, fromNode.measured.height);
  const path = route({ x: fromX, y: fromY }, { x: toX, y: toY }, fromBox, extentAround(toY));
  return <path className="air-edge-line air-edge-pending" d={path} />;
}
