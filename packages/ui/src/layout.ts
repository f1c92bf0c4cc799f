/** Shared by every surface that draws a chat, so that messages and input keep one axis. */
export const CHAT_LAYOUT = {
  maxWidth: 'max-w-[760px]',
  userMessagePadding: 'pt-7 pb-4',
} as const;

export const CHAT_CLASSES = {
  /** The centred column, which takes its insets from its caller. */
  column: `mx-auto w-full ${CHAT_LAYOUT.maxWidth}`,
} as const;
