/*
 * Draws one block as a card: a header to run or stop it, its prompt, its files, and its answer
 * with the state of the run. A click on the prompt asks the plane to edit the block, and the
 * composer takes the prompt's place when isEditing is passed in. When the composer is done, the
 * card clears editingId in the shared plane store. The answer comes from the card's outputs, by
 * the block's id.
 */
import { isBusy, type AirBlock } from '@velto/shared/air/spec';
import { cn, DrawGuard } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { useAtomValue, useSetAtom } from 'jotai';
import { Play, Square } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { airEntityAtom, leavingTextsAtomFamily } from '../../../atoms/air.ts';
import { takeFirstClick } from '../../../lib/take-first-click.ts';
import { MODE_KEYS, ModeIcon } from '../../chat-input/index.ts';
import { Button } from '../../ui/button.tsx';
import { useAirActions } from '../air-context.ts';
import type { Card } from '../plane/cards.ts';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { usePlaneState } from '../plane/plane-state.ts';
import { planeElement } from '../plane/plane-view.ts';
import { BlockFiles, BlockRunState } from './BlockRunState.tsx';
import { CONTROL_MARKS } from './control-marks.ts';
import { BlockComposer, NodeRequest } from './NodeComposer.tsx';
import { NodeControls } from './NodeControls.tsx';
import { PromptSlot, ReplySlot } from './slots.tsx';

function BlockHeader({ card, block }: { card: Card; block: AirBlock }) {
  const { t } = useTranslation();
  const air = useAirActions();
  const openEntity = useSetAtom(airEntityAtom);
  // Of the permission modes only allow-all is shown, so a block in another mode carries no mark.
  const { id, fromTool, status, permissionMode } = block;
  const isRunning = isBusy(status);
  // While texts of this block are on their way, Run is disabled and the header says that it is
  // sending.
  const isLeaving = useAtomValue(leavingTextsAtomFamily(id)).length > 0;
  // Stop is never disabled, since the button's conditions hold only while the block isn't running.
  // A prompt of blanks counts as none and can't be run.
  return (
    <header className="flex h-11 items-center gap-2 px-2">
      <Button
        {...CONTROL_MARKS}
        size="sm"
        variant="secondary"
        className="h-7 gap-1.5 px-2.5 [&_svg]:size-3 [&_svg]:fill-current"
        disabled={!isRunning && (isLeaving || !block.prompt.trim())}
        onClickCapture={takeFirstClick}
        onClick={() => void (isRunning ? air.cancelBlock(id) : air.runBlock(id))}
      >
        {isRunning ? <Square /> : <Play />}
        {t(isRunning ? 'chat.stop' : 'air.node.run')}
      </Button>
      <div className="text-faint flex min-w-0 flex-1 gap-2 text-sm">
        {permissionMode === 'allow-all' && (
          <span title={t(MODE_KEYS[permissionMode].description)} className="text-accent-ink flex items-center gap-1">
            <ModeIcon mode={permissionMode} />
            {t(MODE_KEYS[permissionMode].name)}
          </span>
        )}
        {fromTool && (
          <button
            {...CONTROL_MARKS}
            type="button"
            className="truncate hover:underline"
            onClick={() => openEntity(fromTool)}
          >
            {fromTool.name}
          </button>
        )}
        {!block.enabled && t('air.node.muted')}
        {isLeaving && t('chat.sending')}
      </div>
      <NodeControls card={card} />
    </header>
  );
}

function BlockPrompt({ block, isEditing }: { block: AirBlock; isEditing: boolean }) {
  const { t } = useTranslation();
  const { store, editingId } = usePlaneState();
  const plane = usePlaneCommands();
  // Passed to the composer as onDone, which may call it late. It reads editingId from the store at
  // that moment, as the value of an earlier render could be out of date.
  const finish = () => {
    // While its files were read, the user may have gone on to another step.
    if (store.get(editingId) !== block.id) return;
    // Clearing the id ends the editing. The focus goes to the plane, as the composer that held it
    // is taken away.
    store.set(editingId, undefined);
    takeFocus(planeElement());
  };
  if (isEditing) {
    // The class nowheel keeps React Flow from taking the wheel, so a long prompt can be scrolled
    // without moving the plane.
    return (
      <div {...CONTROL_MARKS} className="nowheel cursor-auto select-text">
        <BlockComposer block={block} onDone={finish} />
      </div>
    );
  }
  // A real button, so the prompt can be reached by Tab and opened with the keyboard. The clamp
  // cuts only what is shown, and an empty prompt gets a placeholder, so there is still something
  // to click.
  return (
    <button
      type="button"
      title={t('common.edit')}
      className="bg-bubble hover:bg-fill-3 text-md cursor-text rounded-lg px-3 py-2 text-left"
      onClick={() => plane.editBlock(block.id)}
    >
      <div className="line-clamp-6">
        {block.prompt ? (
          <PromptSlot text={block.prompt} />
        ) : (
          <span className="text-faint">{t('air.node.promptPlaceholder')}</span>
        )}
      </div>
    </button>
  );
}

interface AirBlockCardProps {
  card: Card;
  /**
   * One of the card's blocks; its id is the key into the card's outputs.
   */
  block: AirBlock;
  isEditing: boolean;
  /**
   * Decides whether wheel and drag over the answer go to its text or to the plane.
   */
  isSelected: boolean;
}

/** One prompt with its answer, as a step of a process. */
export function AirBlockCard({ card, block, isEditing, isSelected }: AirBlockCardProps) {
  const { t } = useTranslation();
  // Undefined for a block without an answer. The guard then gets an empty text, but ReplySlot gets
  // the undefined itself.
  const output = card.outputs[block.id];
  // Until the card is selected, wheel and drag over the answer belong to the plane; nowheel and
  // nodrag then hand them over, so the answer can be scrolled and its text selected. DrawGuard has
  // the block itself as its key, so a new block object counts as a change even under the same id.
  // A request from the session shows only while the block is busy and has a session.
  return (
    <section
      aria-label={t('air.block')}
      data-air-node="block"
      className={cn('bg-paper ring-line-strong rounded-xl shadow-sm ring-1', !block.enabled && 'opacity-55')}
    >
      <BlockHeader card={card} block={block} />
      <div className="flex flex-col gap-2 px-2 pb-2">
        <BlockPrompt block={block} isEditing={isEditing} />
        <BlockFiles block={block} isRemovable />
        <div
          className={cn(
            'flex flex-col gap-2 overflow-x-hidden overflow-y-auto p-2 *:shrink-0 empty:hidden',
            // A page has the height that the user gave it.
            !block.artefact && 'max-h-[440px]',
            isSelected && 'nowheel nodrag cursor-auto select-text',
          )}
        >
          <DrawGuard text={output ?? ''} resetKey={block}>
            <ReplySlot block={block} output={output} kind="block" isActive={isSelected} />
          </DrawGuard>
          <BlockRunState block={block} kind="block" />
        </div>
        {isBusy(block.status) && block.sessionId && <NodeRequest sessionId={block.sessionId} />}
      </div>
    </section>
  );
}
