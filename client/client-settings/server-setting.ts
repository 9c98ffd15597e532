import { computed, signal, type Signal } from '@angular/core';

/** A value that the server keeps: a change shows at once, and is taken back unless `save` yields true. */
export class ServerSetting<Value> {
  private readonly wanted = signal<{ value: Value } | null>(null);
  readonly value = computed(() => this.wanted()?.value ?? this.confirmed());
  readonly isSaving = computed(() => !!this.wanted());
  /** Whether the last change was accepted. */
  readonly result = signal<boolean | null>(null);
  private lastRequest: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly confirmed: Signal<Value>,
    private readonly save: (value: Value) => Promise<boolean>,
  ) {}

  /** Runs on when the page is left. Quick changes are sent in turn, so that the server ends on the last one. */
  async change(value: Value): Promise<void> {
    const wish = { value };
    this.wanted.set(wish);
    this.result.set(null);
    const request = this.lastRequest.then(() => this.save(value));
    this.lastRequest = request;
    const isAccepted = await request;
    if (this.wanted() !== wish) return;
    this.wanted.set(null);
    this.result.set(isAccepted);
  }
}
