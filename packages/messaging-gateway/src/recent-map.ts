const CAPACITY = 1000;

/** Forgets its oldest entries, so that a bot that runs for months does not grow with every message. */
export class RecentMap<Value> extends Map<string, Value> {
  override set(key: string, value: Value): this {
    this.delete(key);
    if (this.size >= CAPACITY) this.delete(this.keys().next().value!);
    return super.set(key, value);
  }
}
