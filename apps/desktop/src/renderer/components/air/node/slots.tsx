import { BROWSER_TOOL_MARKER, isBusy, type AirBlock, type AirGroup } from '@velto/shared/air/spec';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useAirActions } from '../air-context.ts';
import type { AirOutputs } from '../use-air-canvas.ts';
import { gatherMedia } from './files/air-artefacts.ts';
import { AirNodeMedia } from './files/AirNodeMedia.tsx';
import { AirNodeScreenshots } from './files/AirNodeScreenshots.tsx';
import { AirChatHeader } from './header/AirChatHeader.tsx';
import { NodeSleeve } from './stickers/NodeSleeve.tsx';
import { fmtCost, fmtTok } from './usage/format.ts';
import { nodeUsage } from './usage/usage.ts';

export { AirPromptText as PromptSlot } from './answer/AirPromptText.tsx';
export { AirReply as ReplySlot } from './answer/AirReply.tsx';

/** What a chat node or a block card is filled with. Each gets only its node's own records, which stay the same. */
interface NodeSlotProps {
  /** Absent on a block card. */
  group?: AirGroup;
  /** The live ones, in the order of the conversation. */
  blocks: readonly AirBlock[];
  outputs: AirOutputs;
}

interface HeaderSlotProps extends NodeSlotProps {
  group: AirGroup;
  /** The name, or what stands for it. */
  title: string;
  /** The node's state and buttons, for the end of the title's row. */
  controls: ReactNode;
}

/** The node is dragged by it. */
export function HeaderSlot({ group, blocks, title, controls }: HeaderSlotProps) {
  const { t } = useTranslation();
  const { patchGroupHeader } = useAirActions();
  const { id, cover, coverY, color } = group;
  const usage = nodeUsage(blocks);
  return (
    <AirChatHeader {...{ cover, coverY, color, title }} onChange={(patch) => patchGroupHeader(id, patch)}>
      {usage && (
        <span title={t('air.usage.total')} className="text-faint tabular flex gap-2 pl-2 text-xs">
          <span>{`↑ ${fmtTok(usage.input)}`}</span>
          <span>{`↓ ${fmtTok(usage.output)}`}</span>
          {usage.cost !== undefined && <span className="text-muted font-medium">{fmtCost(usage.cost)}</span>}
        </span>
      )}
      {controls}
    </AirChatHeader>
  );
}

const hasBrowsed = ({ usedSources }: AirBlock) => usedSources?.includes(BROWSER_TOOL_MARKER) ?? false;

/** Stickers and the media drawer. They stand in the node's box, which clips nothing, in the plane's own units. */
export function RailsSlot({ group, blocks, outputs }: NodeSlotProps) {
  const { workspaceId } = useAirActions();
  const last = blocks.at(-1);
  const browsing = blocks.findLast((block) => block.sessionId && (isBusy(block.status) || hasBrowsed(block)));
  return (
    <>
      {group && last && <NodeSleeve chatId={group.id} blocks={blocks} last={last} />}
      <div className="pointer-events-none absolute inset-y-0 left-full flex w-[188px] flex-col gap-3">
        {group && <AirNodeMedia blocks={blocks} outputs={outputs} />}
        {browsing?.sessionId && (
          <AirNodeScreenshots
            key={browsing.sessionId}
            workspaceId={workspaceId}
            sessionId={browsing.sessionId}
            refreshKey={browsing.status}
          />
        )}
      </div>
    </>
  );
}

/** On which sides a chat node wears something, for which its frame leaves room. */
export function railsOf({ group, blocks, outputs }: NodeSlotProps) {
  const { images, files } = gatherMedia(blocks, outputs);
  return { left: group !== undefined, right: images.length + files.length > 0 || blocks.some(hasBrowsed) };
}
