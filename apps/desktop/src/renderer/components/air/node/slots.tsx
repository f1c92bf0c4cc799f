import type { AirBlock, AirGroup } from '@velto/shared/air/spec';
import { isBusy } from '@velto/shared/air/spec';
import { Markdown } from '@velto/ui';
import type { ReactNode } from 'react';
import { AuthRequestCard } from '../../chat/messages/AuthRequestCard.tsx';
import { QuestionCard } from '../../chat/messages/QuestionCard.tsx';
import type { NodeKind } from '../air-context.ts';
import type { AirOutputs } from '../use-air-canvas.ts';
import { useBlockTurn } from './use-block-turn.ts';

/** What a chat node or a block card is filled with. Each gets only its node's own records, which stay the same. */
export interface NodeSlotProps {
  /** Absent on a block card. */
  group?: AirGroup;
  /** The live ones, in the order of the conversation. */
  blocks: readonly AirBlock[];
  outputs: AirOutputs;
}

export interface HeaderSlotProps extends NodeSlotProps {
  group: AirGroup;
  /** The name, or what stands for it. */
  title: string;
  /** The node's state and buttons, for the end of the title's row. */
  controls: ReactNode;
}

export interface BlockSlotProps {
  block: AirBlock;
  /** The stored answer. */
  output: string | undefined;
  kind: NodeKind;
  /** The node is selected or zoomed. Until then a page in a frame must not take the pointer. */
  isActive: boolean;
}

/** The node is dragged by it. */
export function HeaderSlot({ title, controls }: HeaderSlotProps) {
  return (
    <header className="flex h-11 shrink-0 items-center gap-2 pr-2 pl-4">
      <h2 className="min-w-0 flex-1 truncate font-semibold">{title}</h2>
      {controls}
    </header>
  );
}

export const PromptSlot = ({ text }: { text: string }) => <p className="wrap-anywhere whitespace-pre-wrap">{text}</p>;

/** All that follows a prompt: steps, answer or request, artefact, code, receipt. The frame draws errors and waiting. */
export function ReplySlot({ block, output }: BlockSlotProps) {
  const { liveText, plan, question, auth } = useBlockTurn(block);
  const { sessionId = '', status } = block;
  const text = (isBusy(status) ? undefined : output) ?? liveText ?? plan?.content;
  return (
    <>
      {question && <QuestionCard message={question} sessionId={sessionId} />}
      {auth && <AuthRequestCard message={auth} sessionId={sessionId} isInteractive={status === 'awaiting-auth'} />}
      {text && <Markdown isStreaming={status === 'running'}>{text}</Markdown>}
    </>
  );
}

/** Stickers and the media drawer. They stand in the node's box, which clips nothing, in the plane's own units. */
export const RailsSlot = (_props: NodeSlotProps) => null;

/** On which sides a chat node wears something, for which its frame leaves room. */
export const railsOf = (_node: NodeSlotProps) => ({ left: false, right: false });
