/** Changes what it is given, or returns something else to be said instead. */
type Lie = (value: any) => unknown;

/**
 * For tests of a server that an attacker controls: its answers and events are signed, but tell of other keys, lack flags
 * or change the order. The state stays as it is, so that honest and false answers can be compared.
 */
export class Lies {
  private readonly answers = new Map<string, Lie>();
  private readonly events = new Map<string, Lie>();
  private everywhere?: Lie;

  /** Changes the payload of every successful answer of a path. */
  answer(path: string, lie: Lie): void {
    this.answers.set(path, lie);
  }

  /** Changes the first argument of every push event of this name. */
  event(name: string, lie: Lie): void {
    this.events.set(name, lie);
  }

  /** Changes every record in every answer and event, whatever path brings it. */
  records(lie: (record: Record<string, any>) => void): void {
    this.everywhere = lie;
  }

  stop(): void {
    this.answers.clear();
    this.events.clear();
    this.everywhere = undefined;
  }

  aboutAnswer(path: string, payload: unknown): unknown {
    return this.tell(payload, this.answers.get(path));
  }

  aboutEvent(name: string, [first, ...others]: unknown[]): unknown[] {
    return [this.tell(first, this.events.get(name)), ...others];
  }

  private tell(truth: unknown, lie?: Lie): unknown {
    if ((!lie && !this.everywhere) || truth === undefined) return truth;
    const told: unknown = JSON.parse(JSON.stringify(truth));
    if (this.everywhere) visit(told, this.everywhere);
    return lie ? (lie(told) ?? told) : told;
  }
}

function visit(value: unknown, lie: Lie): void {
  if (value === null || typeof value !== 'object') return;
  if (!Array.isArray(value)) lie(value);
  for (const inner of Object.values(value)) visit(inner, lie);
}
