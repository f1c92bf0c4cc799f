const SECTION = /(?:^|\n\n---\n\n)\*\*Follow-ups\*\*\n\n(?=> \[#1\] )/;
const ITEM = /^> \[#\d+\] (.*)\n→ (.*)$/;

interface SentFollowUp {
  quote: string;
  note: string;
}

/** Only a section in exactly the form in which it is sent: anything else is the user's text, and stays visible. */
export function splitFollowUps(content: string): { text: string; followUps: SentFollowUp[] } {
  const section = SECTION.exec(content);
  const items = section ? content.slice(section.index + section[0].length).split('\n\n---\n\n') : [];
  const followUps = items.flatMap((item) => {
    const [, quote, note] = ITEM.exec(item) ?? [];
    return quote && note ? [{ quote, note }] : [];
  });
  if (!section || followUps.length < items.length) return { text: content, followUps: [] };
  return { text: content.slice(0, section.index), followUps };
}

export function SentFollowUps({ followUps }: { followUps: SentFollowUp[] }) {
  return followUps.map(({ quote, note }, index) => (
    <div key={index} className="my-1.5">
      <blockquote className="border-accent text-muted border-l-2 pl-2 text-base">{quote}</blockquote>
      {note}
    </div>
  ));
}
