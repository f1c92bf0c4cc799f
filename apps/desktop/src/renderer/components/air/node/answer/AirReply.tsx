/*
 * Lays out what follows a prompt: the run's steps, its requests, the answer's text with the page
 * or script standing between its prose, the produced files and a footer. useBlockTurn supplies the
 * activities and the live text of a run, while the stored answer counts once the block is no
 * longer busy. proseAround then cuts that answer in two, so that source shown by AnswerPart is not
 * repeated as text. The footer's steps button sets wantsSteps, which goes back into useBlockTurn
 * on the next render.
 */
import { isBusy, type AirBlock } from '@velto/shared/air/spec';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { CopyButton, IconButton } from '@velto/ui';
import { useAtomValue, useSetAtom } from 'jotai';
import { selectAtom } from 'jotai/utils';
import { BookOpen, ListTree } from 'lucide-react';
import { useMemo, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { sessionAtomFamily } from '../../../../atoms/sessions/sessions.ts';
import { useIsLoaded } from '../../../../hooks/use-loaded-messages.ts';
import { ProcessingIndicator } from '../../../chat/ProcessingIndicator.tsx';
import { useAirActions, type NodeKind } from '../../air-context.ts';
import { AirBlockArtefact } from '../artefact/AirBlockArtefact.tsx';
import { AirBlockCode } from '../artefact/AirBlockCode.tsx';
import { ProducedFiles } from '../files/AirArtefactCard.tsx';
import { CONTROL_MARKS } from '../control-marks.ts';
import { AirBlockActivity } from '../steps/AirBlockActivity.tsx';
import { BlockSteps } from '../steps/BlockSteps.tsx';
import { AirBlockMeta } from '../usage/AirBlockMeta.tsx';
import { useBlockTurn } from '../use-block-turn.ts';
import { nodeViewerAtom } from '../viewers/node-viewer.ts';
import { AirAnswer } from './AirAnswer.tsx';
import { proseAround } from './answer-prose.ts';
import { BlockRequests } from './BlockRequests.tsx';
import { PastAnswers } from './PastAnswers.tsx';

const SMALL_BUTTON = 'size-6 [&>svg]:size-3.5';

/** The page, component or script of an answer, which stands where the answer has it. */
function AnswerPart({ block, isActive }: Pick<AirReplyProps, 'block' | 'isActive'>) {
  // Running and editing both go through the canvas actions by block id. An edit spreads the old
  // code and replaces the source alone, so the language and the last result stay on the block.
  const { runCode, updateBlock } = useAirActions();
  const { id, artefact, code } = block;
  return (
    <>
      {artefact && <AirBlockArtefact block={block} artefact={artefact} isActive={isActive} />}
      {code && (
        <AirBlockCode
          code={code}
          onRun={(source) => runCode(id, source)}
          onChange={(source) => updateBlock(id, { code: { ...code, source } }, `code:${id}`)}
        />
      )}
    </>
  );
}

/**
 * The receipt under a stored answer. AirReply passes its steps button or the zero count as
 * children, so they line up after the fixed controls.
 */
function Footer({ block, output, children }: { block: AirBlock; output: string; children: ReactNode }) {
  const { id, usage } = block;
  const { t } = useTranslation();
  const show = useSetAtom(nodeViewerAtom);
  return (
    <footer className="flex flex-wrap items-center gap-1.5">
      {usage && <AirBlockMeta usage={usage} />}
      <div {...CONTROL_MARKS} className="flex items-center gap-0.5">
        <CopyButton text={output} className={SMALL_BUTTON} />
        <IconButton
          icon={<BookOpen />}
          label={t('air.reader.open')}
          className={SMALL_BUTTON}
          onClick={() => show({ kind: 'answers', blockIds: [id] })}
        />
        <PastAnswers block={block} className={SMALL_BUTTON} />
        {children}
      </div>
    </footer>
  );
}

/** Why the model does not answer yet, or what else holds up the run. */
function useHoldUp(sessionId: string): string | undefined {
  // The inline selector is a new function on each render, so without useMemo selectAtom would give
  // a new atom each time and the subscription would never settle. Picking currentStatus alone also
  // spares the reply a render when other parts of the session change.
  const status = useAtomValue(
    useMemo(() => selectAtom(sessionAtomFamily(sessionId), (session) => session?.currentStatus), [sessionId]),
  );
  // Without a status this is undefined, and the indicator then appears just while a running block
  // has no activities yet.
  return status && translateEngineText(status.message, status.said);
}

interface AirReplyProps {
  block: AirBlock;
  /** The stored answer. */
  output: string | undefined;
  kind: NodeKind;
  /** The node is selected or zoomed. Until then a page in a frame must not take the pointer. */
  isActive: boolean;
}

/** All that follows a prompt: steps, requests, the answer with what it made, the receipt. */
export function AirReply({ block, output, kind, isActive }: AirReplyProps) {
  const { t } = useTranslation();
  const { sessionId = '', status } = block;
  // Set by the footer's button and not reset here. Once the session is loaded and still has no
  // activities, it lets the footer say that there were zero steps, so the click does not seem to
  // do nothing.
  const [wantsSteps, setWantsSteps] = useState(false);
  const isLoaded = useIsLoaded(sessionId);
  const holdUp = useHoldUp(sessionId);
  const turn = useBlockTurn(block, wantsSteps);
  const { activities, liveText } = turn;
  const running = status === 'running';
  // While the block is busy the output of an earlier run is held back. A block with the output "A"
  // that runs again shows its liveText, and neither "A" nor its footer, until the run is over.
  const stored = isBusy(status) ? undefined : output;
  const hasParts = Boolean(block.artefact ?? block.code);
  // The split is needed only where a part is drawn apart from the text; without one the stored
  // answer is shown whole.
  const prose = useMemo(() => (stored && hasParts ? proseAround(stored) : undefined), [stored, hasParts]);
  // The ?? matters: an answer that is nothing but one fenced script has an empty before, which
  // must stay empty. With || it would fall back to the stored text and show the script twice.
  const text = prose?.before ?? stored ?? liveText;
  // Both components take the same props, so a chat node and the other kinds differ just in how
  // they draw the steps.
  const Steps = kind === 'chat' ? BlockSteps : AirBlockActivity;
  return (
    <>
      {activities.length > 0 && <Steps sessionId={sessionId} activities={activities} running={running} />}
      <BlockRequests block={block} turn={turn} />
      {text && <AirAnswer text={text} isStreaming={running} />}
      {running && (holdUp || activities.length === 0) && (
        <ProcessingIndicator startTime={block.startedAt} statusMessage={holdUp} />
      )}
      {stored !== undefined && <AnswerPart block={block} isActive={isActive} />}
      {prose?.after && <AirAnswer text={prose.after} />}
      {stored !== undefined && <ProducedFiles block={block} answer={stored} />}
      {stored !== undefined && (
        <Footer block={block} output={stored}>
          {sessionId && !isLoaded && (
            <IconButton
              icon={<ListTree />}
              label={t('air.block.showSteps')}
              className={SMALL_BUTTON}
              onClick={() => setWantsSteps(true)}
            />
          )}
          {wantsSteps && isLoaded && activities.length === 0 && (
            <span className="text-faint ml-1 text-xs">{t('air.block.steps', { count: 0 })}</span>
          )}
        </Footer>
      )}
    </>
  );
}
