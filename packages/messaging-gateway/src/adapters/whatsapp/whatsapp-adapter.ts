/*
 * Carries messages between the gateway and a WhatsApp worker process, which it drives with typed
 * commands and hears from in typed frames. `initialize` spawns the worker and has to come before
 * sending or asking for a pairing code. An outgoing message gets an id, goes out as a command and
 * then waits for the `send_result` frame with the same id. Other frames become messages for the
 * one handler or events for the listeners. When the worker ends or the adapter is destroyed, the
 * worker, the connected flag and the waiting sends are let go together.
 */
import type { WhatsAppUiEvent } from '@velto/shared/protocol/messaging';
import { messageOf } from '@velto/shared/utils/message-of';
import { silentLogger } from '../../logger.ts';
import type {
  AdapterCapabilities,
  IncomingMessage,
  InlineButton,
  LinkedDeviceAdapter,
  SentMessageRef,
  WhatsAppAdapterConfig,
} from '../contract.ts';
import { formatForWhatsApp } from './format.ts';
import { logFrame } from './log-frame.ts';
import { PendingSends } from './pending-sends.ts';
import { isGroupChat } from './protocol.ts';
import type { IncomingEvent, SendCommand, WhatsAppWorkerCommand, WhatsAppWorkerEvent } from './protocol.ts';
import { WorkerProcess } from './worker-process.ts';

/** A device linked to the user's account. The link itself is held by a worker process, which is never restarted. */
export class WhatsAppAdapter implements LinkedDeviceAdapter {
  readonly platform = 'whatsapp';
  readonly capabilities: AdapterCapabilities = {
    messageEditing: false,
    inlineButtons: false,
    maxButtons: 0,
    maxMessageLength: 4096,
    markdown: 'whatsapp',
    webhookSupport: false,
  };
  readonly #listeners = new Set<(event: WhatsAppUiEvent) => void>();
  #log = silentLogger;
  /**
   * Replaced in `initialize`, where the configured timeout is known; this first one lets `destroy`
   * drain even when nothing was started.
   */
  #pending = new PendingSends(silentLogger);
  #worker?: WorkerProcess;
  #messageHandler?: (message: IncomingMessage) => Promise<void>;
  #isConnected = false;
  /**
   * Not reset for a new worker, so a result can't be matched to a command of an earlier one.
   */
  #lastCommandId = 0;

  async initialize(config: WhatsAppAdapterConfig): Promise<void> {
    const { workerEntry, authStateDir, responsePrefix, logger = silentLogger } = config;
    const { runtimeBin = process.execPath, pairingMode = 'qr', selfChatMode = false } = config;
    if (!workerEntry) throw new Error('WhatsApp: workerEntry path is required');
    if (!authStateDir) throw new Error('WhatsApp: authStateDir is required');
    if (this.#worker) throw new Error('WhatsApp adapter already initialized');
    this.#log = logger;
    this.#pending = new PendingSends(logger, config.sendTimeoutMs);

    const fields = { event: 'whatsapp_worker_starting', workerEntry, authStateDir, pairingMode, runtimeBin };
    logger.info('starting WhatsApp worker', fields);
    // Set before `started` is awaited, because `#onFrame` drops frames while there is no worker.
    const worker = (this.#worker = new WorkerProcess(runtimeBin, workerEntry, logger, {
      onFrame: (frame) => this.#onFrame(frame),
      onExit: (code, signal) => this.#onExit(code, signal),
    }));
    worker.write({ type: 'start', authStateDir, pairingMode, selfChatMode, responsePrefix });
    // Resolves once the process runs, not once the device is linked: that is told later by a
    // `connected` frame.
    await worker.started;
  }

  async destroy(): Promise<void> {
    // Normally the worker closes in here, so `#onExit` has already drained the sends. After a
    // kill, `stop` doesn't wait for the close, and the next line does the clearing.
    await this.#worker?.stop();
    this.#forgetWorker('adapter destroyed');
  }

  isConnected(): boolean {
    return this.#isConnected;
  }

  onMessage(handler: (message: IncomingMessage) => Promise<void>): void {
    this.#messageHandler = handler;
  }

  /** Messages here carry no buttons. */
  onButtonPress(): void {}

  onEvent(listener: (event: WhatsAppUiEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** The code comes later, as an event. */
  async requestPairingCode(phoneNumber: string): Promise<void> {
    if (!this.#worker) throw new Error('WhatsApp adapter not started');
    this.#log.info('requesting WhatsApp pairing code', { event: 'whatsapp_pairing_code_requested' });
    this.#sendCommand({ type: 'submit_pairing_phone', phoneNumber });
  }

  sendText(channelId: string, text: string): Promise<SentMessageRef> {
    return this.#send({ type: 'send_text', id: this.#nextId(), channelId, text: formatForWhatsApp(text) });
  }

  sendFile(channelId: string, file: Buffer, filename: string, caption?: string): Promise<SentMessageRef> {
    const dataBase64 = file.toString('base64');
    return this.#send({ type: 'send_file', id: this.#nextId(), channelId, dataBase64, filename, caption });
  }

  sendButtons(channelId: string, text: string, buttons: InlineButton[]): Promise<SentMessageRef> {
    // Buttons labelled Yes and No become the lines `1. Yes` and `2. No` below the text. Without
    // buttons the text goes out alone, with no blank lines after it.
    const list = buttons.map(({ label }, index) => `${index + 1}. ${label}`).join('\n');
    return this.sendText(channelId, list ? `${text}\n\n${list}` : text);
  }

  async editMessage(): Promise<void> {
    throw new Error('WhatsApp edit not supported in this adapter');
  }

  async sendTyping(): Promise<void> {}

  #nextId(): string {
    return String(++this.#lastCommandId);
  }

  #sendCommand(command: WhatsAppWorkerCommand): void {
    if (!this.#worker?.isWritable) throw new Error('WhatsApp worker is not running');
    this.#worker.write(command);
  }

  async #send(command: SendCommand): Promise<SentMessageRef> {
    // Throws before `wait` is reached, so a command that was not written leaves no entry behind.
    // The result can't overtake `wait` either, since the worker's output is read in a later turn
    // of the event loop.
    this.#sendCommand(command);
    // A result without a message id falls back to the command's own: the seventh command would
    // give `7`.
    const { ok, messageId = command.id, error } = await this.#pending.wait(command);
    if (!ok) throw new Error(error || 'Send failed');
    return { platform: 'whatsapp', channelId: command.channelId, messageId };
  }

  #onFrame(frame: WhatsAppWorkerEvent): void {
    // Output can still arrive after a killed worker was forgotten; it must not set the connected
    // flag again.
    if (!this.#worker) return;
    logFrame(this.#log, frame);
    switch (frame.type) {
      case 'incoming':
        return this.#onIncoming(frame);
      case 'send_result':
        return this.#pending.settle(frame.id, frame);
      case 'connected':
      case 'disconnected':
        this.#isConnected = frame.type === 'connected';
        return this.#fireEvent(frame);
      case 'qr':
      case 'pairing_code':
      case 'unavailable':
      case 'error':
        return this.#fireEvent(frame);
    }
  }

  #onIncoming(frame: IncomingEvent): void {
    const { channelId, messageId, senderId, senderName, repliesTo, text, timestamp } = frame;
    // The attachments of one message all get its message id as their `fileId`, so that id alone
    // doesn't tell them apart.
    const attachments = frame.attachments?.map((attachment) => ({ ...attachment, fileId: messageId }));
    const message = { channelId, messageId, senderId, senderName, repliesTo, text, attachments, timestamp, raw: frame };
    // Not awaited, so a slow handler doesn't hold up the next frames, and messages may be handled
    // at the same time. Without a handler the message is dropped.
    this.#messageHandler?.({ platform: 'whatsapp', isGroup: isGroupChat(channelId), ...message }).catch(
      (error: unknown) => this.#log.error('WhatsApp message handler failed', { error: messageOf(error) }),
    );
  }

  #onExit(code: number | null, signal: NodeJS.Signals | null): void {
    // Comes before the event, so a listener that asks `isConnected` already gets false.
    this.#forgetWorker(`worker exited with code ${code}${signal ? ` (signal ${signal})` : ''}`);
    this.#log.warn('WhatsApp worker exited', { event: 'whatsapp_worker_exited', code, signal });
    // The code is null when a signal ended the worker, and that is reported as an error too.
    // Listeners hear nothing of an exit with code 0.
    if (code !== 0) this.#fireEvent({ type: 'error', message: `Worker exited with code ${code}` });
  }

  #forgetWorker(reason: string): void {
    // With this cleared, `initialize` may be called again.
    this.#worker = undefined;
    this.#isConnected = false;
    this.#pending.drain(reason);
  }

  #fireEvent(event: WhatsAppUiEvent): void {
    for (const listener of this.#listeners) {
      // Caught for each listener, so that one that throws keeps neither the others from the event
      // nor the frame reader from going on.
      try {
        listener(event);
      } catch (error) {
        this.#log.error('WhatsApp event listener failed', { error: messageOf(error) });
      }
    }
  }
}
