interface RoutePoint {
  x: number;
  y: number;
}

/** How far a card reaches up and down. */
interface RouteBox {
  top: number;
  bottom: number;
}

/** What a line keeps between itself and a card that it goes around. */
const CLEARANCE = 36;
const CORNER = 24;

/** Between the two cards where there is room, else past the nearer of their common edges. */
function laneOf(from: RoutePoint, to: RoutePoint, fromBox: RouteBox, toBox: RouteBox): number {
  const gapTop = Math.min(fromBox.bottom, toBox.bottom);
  const gapBottom = Math.max(fromBox.top, toBox.top);
  if (gapBottom - gapTop >= CLEARANCE) return (gapTop + gapBottom) / 2;
  const above = Math.min(fromBox.top, toBox.top) - CLEARANCE;
  const below = Math.max(fromBox.bottom, toBox.bottom) + CLEARANCE;
  const middle = (from.y + to.y) / 2;
  return middle - above < below - middle ? above : below;
}

function towards(corner: RoutePoint, other: RoutePoint): string {
  const distance = Math.hypot(other.x - corner.x, other.y - corner.y);
  const share = distance === 0 ? 0 : Math.min(CORNER / distance, 0.5);
  return `${corner.x + (other.x - corner.x) * share} ${corner.y + (other.y - corner.y) * share}`;
}

/** The line of a connection, as an SVG path: out of one card's right edge into the other's left. */
export function route(from: RoutePoint, to: RoutePoint, fromBox: RouteBox, toBox: RouteBox): string {
  const start = `M ${from.x} ${from.y}`;
  if (to.x >= from.x) {
    const pull = Math.max((to.x - from.x) / 2, CLEARANCE);
    return `${start} C ${from.x + pull} ${from.y} ${to.x - pull} ${to.y} ${to.x} ${to.y}`;
  }
  const lane = laneOf(from, to, fromBox, toBox);
  const [right, left] = [from.x + CLEARANCE, to.x - CLEARANCE];
  const corners = [
    { x: right, y: from.y },
    { x: right, y: lane },
    { x: left, y: lane },
    { x: left, y: to.y },
  ];
  const bends = corners.map((corner, index) => {
    const [before = from, after = to] = [corners[index - 1], corners[index + 1]];
    return `L ${towards(corner, before)} Q ${corner.x} ${corner.y} ${towards(corner, after)}`;
  });
  return `${start} ${bends.join(' ')} L ${to.x} ${to.y}`;
}
