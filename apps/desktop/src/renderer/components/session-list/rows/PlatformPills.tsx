/*
 * Draws one badge for each listed platform to which the session is bound. The order is that of the
 * list and not of the bindings, and several bindings on one platform still give one badge.
 */
import { useAtomValue } from 'jotai';
import { messagingBindingsBySessionAtom } from '../../../atoms/messaging.ts';
import { PLATFORMS } from '../../entities/platforms/platforms.ts';
import { EntityListBadge } from '../../ui/entity/entity-list-badge.tsx';

const PILLS = [
  ['telegram', 'bg-[#0ea5e9]/12 text-[#075985] dark:text-[#7dd3fc]'],
  ['whatsapp', 'bg-[#10b981]/12 text-[#065f46] dark:text-[#6ee7b7]'],
] as const;

/** Tells in a session's row that it can be reached from a phone. */
export function PlatformPills({ sessionId }: { sessionId: string }) {
  const bindings = useAtomValue(messagingBindingsBySessionAtom).get(sessionId) ?? [];
  return PILLS.filter(([id]) => bindings.some(({ platform }) => platform === id)).map(([id, tint]) => (
    <EntityListBadge key={id} colorClass={tint}>
      {PLATFORMS[id].name}
    </EntityListBadge>
  ));
}
