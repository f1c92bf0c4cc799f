/*
 * Holds the composers of a chat and of a single block, and the panel for a request that a run
 * waits for. Both composers take their input props from one hook, which turns each choice of
 * settings into a patch for its caller. A chat's text stays in the draft until it is sent, whereas
 * a block's prompt is written to the canvas after each pause in typing, so that only its files
 * travel with the draft. For this the block composer keeps the unsaved text, its timer and a sent
 * flag in one ref, which its save, its sending and changes from outside all consult.
 */
import { findBlock, isBusy, type AirBlock, type AirBlockSettings } from '@velto/shared/air/spec';
import type { FileAttachment } from '@velto/shared/config/types';
import { useStore } from 'jotai';
import { memo, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { showDraft } from '../../../lib/drafts/show-draft.ts';
import { queueDeparture } from '../../../lib/sessions/departures.ts';
import { useLastSave } from '../../../lib/use-last-save.ts';
import {
  InputContainer,
  StructuredInput,
  useStructuredInput,
  useWorkspaceComposer,
  type FreeFormInputProps,
} from '../../chat-input/index.ts';
import { useAirActions } from '../air-context.ts';
import type { Card } from '../plane/cards.ts';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { CONTROL_MARKS } from './control-marks.ts';
import { addFiles, draftIdOf, isUnsent, nodeTitle, showLeaving, storeFiles } from './node-input.ts';
import { sendToChat } from './send-to-chat.ts';
import { useNextSettings } from './use-next-settings.ts';
import { useWordsOfBinned } from './use-words-of-binned.ts';

/**
 * Each keystroke starts the pause again: typing at 0, 300 and 600 ms leads to one write, at 1000
 * ms.
 */
const TYPING_PAUSE_MS = 400;

/**
 * The callback gets only what was changed, not the full settings, so the caller has to merge it.
 * Props listed after the spread win over those of the workspace composer.
 */
function useNodeComposer(
  cardId: string,
  settings: AirBlockSettings,
  change: (settings: AirBlockSettings) => void,
  ownText?: string,
) {
  const { workspaceDefaultLlmConnection } = useAppShellContext();
  const { permissionMode = 'safe' } = settings;
  return {
    ...useWorkspaceComposer(draftIdOf(cardId), undefined, ownText),
    isFocusedPanel: false,
    labels: undefined,
    sessionStatuses: undefined,
    permissionMode,
    onPermissionModeChange: (permissionMode) => change({ permissionMode }),
    currentModel: settings.model,
    currentConnection: settings.llmConnection ?? workspaceDefaultLlmConnection,
    connectionAlwaysSwitchable: true,
    onConnectionChange: (llmConnection) => change({ llmConnection }),
    // Without a connection its key is left out altogether. A key set to undefined could wipe the
    // stored connection when the patch is spread.
    onModelChange: (model, llmConnection) => change(llmConnection ? { model, llmConnection } : { model }),
    enabledSourceSlugs: settings.sources,
    onSourcesChange: (sources) => change({ sources }),
  } satisfies Partial<FreeFormInputProps>;
}

/** A permission or credential that a node's run waits for. */
export function NodeRequest({ sessionId, chatId }: { sessionId: string; chatId?: string }) {
  // The request key is also the key of the input below, so the next request starts with a fresh
  // one and takes over nothing entered for the last.
  const { state, respond, requestKey } = useStructuredInput(sessionId);
  const plane = usePlaneCommands();
  if (!state) return null;

  return (
    <div
      {...CONTROL_MARKS}
      className="bg-input ring-info/45 nowheel flex max-h-96 flex-col overflow-hidden rounded-xl ring-1"
    >
      <StructuredInput
        key={requestKey}
        state={state}
        takesFocus={false}
        onResponse={(response) => {
          respond(response);
          // The card goes, and would take the focus with it.
          plane.goOnWriting(chatId);
        }}
      />
    </div>
  );
}

/** What is typed is a draft of the window, and reaches the canvas only when it is sent. */
export const ChatComposer = memo(function ChatComposer(props: { card: Card; last: AirBlock; isZoomed: boolean }) {
  const { card, last, isZoomed } = props;
  const { t } = useTranslation();
  const air = useAirActions();
  const { sendFrom, getDraft } = useAppShellContext();
  const store = useStore();
  // Decides between starting and replying: the placeholder differs, and only a fresh block is
  // warmed when the field gets the focus.
  const isFresh = isUnsent(last);
  const [settings, choose] = useNextSettings(card.id, last);
  const composer = useNodeComposer(card.id, settings, choose);
  const draftId = composer.sessionId;
  useWordsOfBinned(() => ({ blockId: last.id, draftId, title: nodeTitle(card), text: getDraft(draftId) }));
  const busy = card.blocks.filter(({ status }) => isBusy(status));
  // Made anew on each render, so a message goes to the card and last block as they were when it
  // was submitted.
  const target = { card, lastId: last.id, usualConnection: composer.currentConnection };
  const submit = (text: string, attachments: FileAttachment[] = []) =>
    void sendFrom(draftId, text, attachments, () => sendToChat(store, air, target, { text, attachments }));
  // Stopping cancels from the end of the chain backwards, so a later busy block is cancelled
  // before the one it follows.
  return (
    <InputContainer
      {...composer}
      isZoomedChat={isZoomed}
      placeholder={t(isFresh ? 'chat.placeholderStart' : 'chat.placeholderReply')}
      compactInputMinHeight={44}
      isProcessing={busy.length > 0}
      onSubmit={submit}
      onStop={() => busy.toReversed().forEach(({ id }) => void air.cancelBlock(id))}
      onFocusChange={(isFocused) => isFocused && isFresh && air.warmBlock(last.id)}
    />
  );
});

/** Writes a block's prompt, which a frame may run without its ever being sent from here. */
export function BlockComposer({ block, onDone }: { block: AirBlock; onDone: () => void }) {
  const { t } = useTranslation();
  const air = useAirActions();
  const { id } = block;
  const store = useStore();
  const { sendFrom } = useAppShellContext();
  const composer = useNodeComposer(id, block, (settings) => air.updateBlock(id, settings), block.prompt);
  // A ref, since typing must not render this component again. A set timer means that there is text
  // the canvas does not have yet.
  const typed = useRef<{ text?: string; timer?: ReturnType<typeof setTimeout>; isSent?: boolean }>({});
  useWordsOfBinned(() => ({
    blockId: id,
    draftId: composer.sessionId,
    title: nodeTitle({ blocks: [block] }),
    text: typed.current.text ?? '',
  }));
  // Made once and kept, so the timer, the last save and the focus handler share one function. It
  // reads the text from the ref when called, but holds the id and actions of the first render, so
  // another block needs a composer of its own.
  const [write] = useState(() => () => {
    const { text, timer } = typed.current;
    // Nothing is pending, so a mere change of focus does not touch the canvas.
    if (timer === undefined) return;
    clearTimeout(timer);
    typed.current.timer = undefined;
    air.updateBlock(id, { prompt: text }, `prompt:${id}`);
  });
  // The typing pause may still be running at the last save, so the text is written without waiting
  // for it.
  useLastSave(() => {
    write();
    return true;
  });
  const shown = useRef(block.prompt);
  useEffect(() => {
    if (block.prompt === shown.current) return;
    // Noted even when the field is left alone below, so that this same prompt is not taken for a
    // new one on a later run of the effect.
    shown.current = block.prompt;
    // Another window, or the assistant, may have written it. What is being typed here is stored a moment later.
    if (typed.current.timer !== undefined || typed.current.isSent) return;
    // Forgets what was typed before, as submit prefers it to the text in the field and would send
    // the old words.
    typed.current = {};
    showDraft(composer.sessionId, block.prompt);
  }, [block.prompt, composer.sessionId]);
  const note = (text: string) => {
    // Sending empties the field.
    if (typed.current.isSent) return;
    clearTimeout(typed.current.timer);
    typed.current = { text, timer: setTimeout(write, TYPING_PAUSE_MS) };
  };
  // Stores the files, waits its turn behind an earlier send of the same draft, and then runs the
  // block if its prompt is still the one that was sent.
  const run = async (text: string, attachments: FileAttachment[]) => {
    const getPrompt = () => findBlock(air.getState().canvas, id)?.prompt;
    // Taken before the first await, and after submit has written the pending text, so it is the
    // prompt as sent.
    const prompt = getPrompt();
    const { earlier, depart } = queueDeparture(composer.sessionId);
    // Shown only if there is something to wait for, files or an earlier send. Otherwise the run
    // starts without it.
    const hide = attachments.length > 0 || earlier ? showLeaving(store, id, text, attachments) : undefined;
    try {
      // The upload is awaited before addFiles is called, so files that reached the block in the
      // meantime are not overwritten by an older list.
      if (attachments.length > 0) addFiles(air, id, await storeFiles(air, attachments));
      await earlier;
    } finally {
      // Done on failure too, or later sends would wait for good and the text would stay on show as
      // leaving. The error itself goes on to sendFrom, and the block is not run.
      depart();
      hide?.();
    }
    // Who has rewritten it meanwhile sends it anew, and would see the old text run in its place.
    if (getPrompt() === prompt) await air.runBlock(id, text);
  };
  const submit = (sent: string, attachments: FileAttachment[] = []) => {
    // Has to come before the run, which compares against the prompt in the canvas. Left to its
    // timer, the write would come later and look like a rewrite.
    write();
    // Set before the field is emptied, or note would take the empty text for a new prompt and
    // store it after the pause.
    typed.current.isSent = true;
    onDone();
    // With what was written while its files were read: nothing stays in this field for a next message.
    const text = typed.current.text?.trim() ?? sent;
    // The text is the block's already; only the files come from the draft, and back to it.
    void sendFrom(composer.sessionId, '', attachments, () => run(text, attachments));
  };
  // Both gaining and losing the focus call write; on gaining it there is usually nothing pending,
  // and write returns at once.
  return (
    <InputContainer
      {...composer}
      placeholder={t('air.node.promptPlaceholder')}
      disableSend={isBusy(block.status)}
      onInputChange={note}
      onFocusChange={write}
      onSubmit={submit}
    />
  );
}
