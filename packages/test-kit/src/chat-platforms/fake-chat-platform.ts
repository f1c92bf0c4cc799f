interface FakeButton {
  id: string;
  label: string;
}

/** A message of the bot as it now stands in its chat, after all edits. */
export interface FakeBotMessage {
  id: string;
  /** As a person reads it, without markup; for a file its caption. */
  text: string;
  buttons: FakeButton[];
  /** The platform would fetch the addresses in it; not every fake tells. */
  hasPreviews?: boolean;
  file?: { name: string; content: string };
}

/**
 * A chat platform as people use it, so that one test runs against every fake. A person is a number, from which the
 * fake makes that person's ids; each has one private chat with the bot. What they send while the bot is away waits.
 */
export interface FakeChatPlatform {
  /** Its entry in `VELTO_MESSAGING_ENDPOINTS`. */
  endpoint: string;
  say(person: number, text: string): void;
  sendFile(person: number, name: string, content: string, caption: string): void;
  /** The message may stand in somebody else's chat. Absent where the platform has no buttons. */
  press?(person: number, message: FakeBotMessage, buttonId: string): void;
  /** What the bot has posted to this person, oldest first. */
  received(person: number): FakeBotMessage[];
  close(): Promise<void>;
}
