interface LoadedSession {
  messages: readonly unknown[];
  messageCount?: number;
  lastFinalMessageId?: string;
}

export interface SessionMessagesLoadStateInput {
  session?: LoadedSession | null;
  /** The session's entry in the list. */
  sessionMeta?: Omit<LoadedSession, 'messages'> | null;
  /** The window's flag that the messages were fetched. */
  messagesLoaded: boolean;
  loadError?: string | null;
}

export interface SessionMessagesLoadState {
  hasLoadedFlag: boolean;
  hasInMemoryMessages: boolean;
  isKnownEmptySession: boolean;
  hasExpectedPersistedMessages: boolean;
  /** The flag is set, yet messages that should be there are not: they were dropped or never came. */
  hasStaleLoadedFlag: boolean;
  messagesReady: boolean;
  messagesLoading: boolean;
  error: string | undefined;
}

/** What the message area of a session shows: its messages, a spinner or an error. */
export function deriveSessionMessagesLoadState({
  session,
  sessionMeta,
  messagesLoaded,
  loadError,
}: SessionMessagesLoadStateInput): SessionMessagesLoadState {
  const messageCount = session?.messageCount ?? sessionMeta?.messageCount;
  const hasFinalMessage = Boolean(session?.lastFinalMessageId || sessionMeta?.lastFinalMessageId);
  const hasInMemoryMessages = (session?.messages.length ?? 0) > 0;
  const hasExpectedPersistedMessages = (messageCount ?? 0) > 0 || hasFinalMessage;
  const isKnownEmptySession = Boolean(session) && messageCount === 0 && !hasFinalMessage;
  const hasStaleLoadedFlag = messagesLoaded && hasExpectedPersistedMessages && !hasInMemoryMessages;
  const messagesReady = (messagesLoaded && !hasStaleLoadedFlag) || hasInMemoryMessages || isKnownEmptySession;
  const error = messagesReady ? undefined : (loadError ?? undefined);
  return {
    hasLoadedFlag: messagesLoaded,
    hasInMemoryMessages,
    isKnownEmptySession,
    hasExpectedPersistedMessages,
    hasStaleLoadedFlag,
    messagesReady,
    messagesLoading: !messagesReady && error === undefined,
    error,
  };
}
